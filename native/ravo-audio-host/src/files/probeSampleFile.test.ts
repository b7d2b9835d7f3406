/*
 * Checks the facts and peaks that probeSampleFile gives for a sound, and the error codes when
 * reading or writing fails. The tests make recordings with the sound writer or use ready tone
 * files, and go through the probe helper where a probe should succeed, so that the peaks are
 * checked as they are read back from disk.
 */
import { readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { SampleFilePeaks } from "@corvane/agent/audioEngine";
import { expect, test } from "vitest";
import { describeError } from "../host/hostError.ts";
import { probeSampleFile } from "./probeSampleFile.ts";
import { unwritableCode } from "./putFile.ts";
import { createSoundWriter } from "./soundWriter.ts";
import { TONE_FILES, testFile, testFolder } from "./testing/soundFiles.ts";

async function probe(absolutePath: string) {
  const peaksPath = join(testFolder(), "peaks.json");
  const answer = await probeSampleFile({ absolutePath, format: "wav", peaksPath });
  const peaks: SampleFilePeaks = JSON.parse(readFileSync(peaksPath, "utf8"));
  // The peaks are first written under a temporary name in this folder, which must be gone by now.
  expect(readdirSync(dirname(peaksPath))).toEqual(["peaks.json"]);
  expect([peaks.min.length, peaks.max.length]).toEqual([answer.peakCount, answer.peakCount]);
  return { ...answer, ...peaks };
}

async function recordedFile(seconds: number, left: (second: number) => number, right = left) {
  const path = join(testFolder(), "take.wav");
  const writer = await createSoundWriter(path, { container: "wav", encoding: "int16", channels: 2, sampleRate: 8000 });
  const frames = Math.round(seconds * 8000);
  await writer.write(
    [left, right].map((side) => Float32Array.from({ length: frames }, (_, frame) => side(frame / 8000))),
  );
  await writer.finish();
  return path;
}

test("each slice of time shows the lowest and the highest sample of all channels", async () => {
  // Five seconds in, the left rises to 0.5 and the right falls to -0.25, for 10 ms.
  const isThere = (second: number) => second >= 5 && second < 5.01;
  // 20 seconds at 200 peaks each make 4000 slices of 40 frames. The 10 ms are frames 40,000 to
  // 40,079, which fill slices 1000 and 1001 exactly.
  const path = await recordedFile(
    20,
    (second) => (isThere(second) ? 0.5 : 0.125),
    (second) => (isThere(second) ? -0.25 : 0),
  );
  const { min, max, peakCount, ...facts } = await probe(path);
  // isCutOff is added to the answer only when it is true, so a whole file has none.
  expect(facts).toEqual({ channels: 2, sampleRate: 8000, frameCount: 160_000, durationSeconds: 20 });
  expect(peakCount).toBe(4000);
  const at = (second: number) => Math.floor((second / 20) * peakCount);
  expect([max[at(4.99)], max[at(5.005)], max[at(5.011)]]).toEqual([0.125, 0.5, 0.125]);
  expect([min[at(4.99)], min[at(5.005)], min[at(5.011)]]).toEqual([0, -0.25, 0]);
});

test("short sounds have no empty slices and long ones no endless list", async () => {
  // 80 frames would get 2048 peaks by the minimum, but there is at most one for each frame.
  expect((await probe(await recordedFile(0.01, () => 0.5))).peakCount).toBe(80);
  // 400 seconds ask for 80,000 peaks and get the maximum. A slice is then about 48.8 frames long,
  // so slices differ in length by a frame.
  const long = await probe(await recordedFile(400, () => 0.5));
  expect(long.peakCount).toBe(65_536);
  // An empty slice would keep its infinite start value, which JSON stores as null and Math.min
  // takes for 0.
  expect(Math.min(...long.max)).toBe(0.5);
  expect((await probe(TONE_FILES[1])).durationSeconds).toBe(0.2);
});

test("what can't be written says whether the disk is full", async () => {
  // The folder "gone" is never made, so writing fails although the sound can be read.
  const peaksPath = join(testFolder(), "gone", "peaks.json");
  const probing = probeSampleFile({ absolutePath: TONE_FILES[0], format: "wav", peaksPath });
  await expect(probing).rejects.toMatchObject({ code: "output_unavailable" });
  const codes = ["ENOSPC", "EDQUOT", "EROFS"].map((code) => unwritableCode(Object.assign(new Error("no"), { code })));
  expect(codes).toEqual(["disk_full", "disk_full", "output_unavailable"]);
  // A recording that finds no room as it begins is refused with the system's own error.
  expect(describeError(Object.assign(new Error("no"), { code: "ENOSPC" })).code).toBe("disk_full");
});

test("what can't be read is decode_failed and leaves no peaks", async () => {
  const folder = testFolder();
  // The format isn't looked at, so these options serve for every file here.
  const options = { format: "ogg", peaksPath: join(folder, "peaks.json") };
  const unsupported = Buffer.concat([Buffer.from("OggS"), Buffer.alloc(60), Buffer.from("OpusHead")]);
  for (const content of [unsupported, Buffer.from("damaged beyond recognition")]) {
    const probing = probeSampleFile({ ...options, absolutePath: testFile(content) });
    await expect(probing).rejects.toMatchObject({ code: "decode_failed" });
  }
  const endless = readFileSync(TONE_FILES[0]);
  // Its length now begins with ones.
  endless[21] |= 15;
  // too_large is the one SoundFileError code from reading that isn't turned into decode_failed.
  const probing = probeSampleFile({ ...options, absolutePath: testFile(endless) });
  await expect(probing).rejects.toMatchObject({ code: "too_large" });
  // The signal is looked at with each block, and its error passes through unchanged.
  const cancelled = probeSampleFile({ ...options, absolutePath: TONE_FILES[0] }, AbortSignal.abort());
  await expect(cancelled).rejects.toMatchObject({ name: "AbortError" });
  // Peaks are written only after the whole sound has been read, so no failure above leaves even a
  // temporary file.
  expect(readdirSync(folder)).toEqual([]);
});
