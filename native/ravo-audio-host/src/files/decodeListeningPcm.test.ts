/*
 * Decodes short files to raw mono samples on disk, and compares the reported numbers with what was
 * written.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { levelAt } from "../sampler/testing/sound.ts";
import { decodeListeningPcm } from "./decodeListeningPcm.ts";
import { TONE_FILES, testFile, testFolder, wav } from "./testing/soundFiles.ts";

test.each(TONE_FILES)("%s becomes plain samples at 48 kHz with both sides in one", async (inputFilePath) => {
  const outputFilePath = join(testFolder(), "listening.f32");
  const options = { inputFilePath, format: "flac", maxSeconds: 600, outputFilePath } as const;
  expect(await decodeListeningPcm(options)).toEqual({
    sampleRate: 48_000,
    channels: 1,
    frames: 9600,
    sourceDurationSeconds: 0.2,
  });
  // A Buffer may be a view into a larger block of memory, so the bytes are copied first: the
  // buffer of the copy holds the file's bytes and nothing else.
  const sound = new Float32Array(Uint8Array.from(readFileSync(outputFilePath)).buffer);
  expect(sound.length).toBe(9600);
  for (const hz of [441, 882]) expect(levelAt(hz, sound)).toBeCloseTo(-12, 0);
});

test("only the first seconds are written; a cancelled copy leaves nothing", async () => {
  const inputFilePath = testFile(wav(1, 1, 44_100, 16, new Uint8Array(2 * 44_100 * 3)));
  const folder = testFolder();
  const options = {
    inputFilePath,
    format: "wav",
    maxSeconds: 1.5,
    outputFilePath: join(folder, "listening.f32"),
  } as const;
  // The cancelled run comes first, while the folder is still empty, so that the listing shows
  // whatever it left.
  await expect(decodeListeningPcm(options, AbortSignal.abort())).rejects.toMatchObject({ name: "AbortError" });
  expect(readdirSync(folder)).toEqual([]);
  // 1.5 seconds at 48,000 make 72,000 frames, but the duration is still that of the whole source.
  expect(await decodeListeningPcm(options)).toMatchObject({ frames: 72_000, sourceDurationSeconds: 3 });
});
