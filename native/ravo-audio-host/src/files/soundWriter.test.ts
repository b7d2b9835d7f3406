/*
 * Writes short takes into a test folder and reads them back, as sound or byte by byte, to check
 * encodings, headings and what is left on the disk after a failure. A writer works under another
 * name until `finish` moves the file to its place, so the folder's listing shows how far it got.
 */
import { readdirSync, readFileSync } from "node:fs";
import { open } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { loadSampleBuffer } from "./loadSample.ts";
import { createGrowingSound, createSoundWriter, type SoundWriterOptions, writeSound } from "./soundWriter.ts";
import { testFolder } from "./testing/soundFiles.ts";

/**
 * The 1.5 here and the -2 on the right go beyond full scale, to show where each encoding stops.
 */
const LEFT = Float32Array.of(0, 0.5, -1, 0.25, 1.5);
const RIGHT = Float32Array.of(-0.125, 1, 0.75, -2, 0);

function options(fields: Partial<SoundWriterOptions> = {}): SoundWriterOptions {
  return { container: "wav", encoding: "float32", channels: 2, sampleRate: 44_100, ...fields };
}

// The numbers are what 1.5, -2 and 1 turn into. With 16 bits the highest value is 32767 / 32768,
// so even 1 comes back slightly lower.
test.each([
  ["float32", 1.5, -2, 1],
  ["int24", 1 - 2 ** -23, -1, 1 - 2 ** -23],
  ["int16", 1 - 2 ** -15, -1, 1 - 2 ** -15],
] as const)(
  "%s is read back with the same samples, limited to what the encoding holds",
  async (encoding, high, low, full) => {
    const path = join(testFolder(), "take.wav");
    const writer = await createSoundWriter(path, options({ encoding }));
    // Takes two of the five frames. The next call has to go on at the third.
    await writer.write([LEFT, RIGHT], 2);
    await writer.write([LEFT.subarray(2), RIGHT.subarray(2)]);
    expect(await writer.finish()).toBe(5);
    const { channels, sampleRate } = await loadSampleBuffer(1, path);
    expect(sampleRate).toBe(44_100);
    expect(channels.map((channel) => [...channel])).toEqual([
      [0, 0.5, -1, 0.25, high],
      [-0.125, full, 0.75, low, 0],
    ]);
  },
);

test("an odd number of bytes is filled up, as other programs expect it", async () => {
  const path = join(testFolder(), "take.wav");
  await writeSound(path, options({ encoding: "int24", channels: 1 }), [[LEFT]]);
  const file = readFileSync(path);
  // 5 frames of 3 bytes are 15, and 44 + 15 = 59 is filled up to 60. The outer length counts the
  // extra byte, 36 + 15 + 1 = 52, but the sound's own doesn't.
  expect([file.length, file.readUInt32LE(4), file.readUInt32LE(40)]).toEqual([60, 52, 15]);
});

test("raw sound is nothing but its samples", async () => {
  const path = join(testFolder(), "take.f32");
  await writeSound(path, options({ container: "raw" }), [[LEFT, RIGHT]]);
  const file = readFileSync(path);
  // Left and right take turns, four bytes each.
  expect([0, 4, 8, 12].map((at) => file.readFloatLE(at))).toEqual([0, -0.125, 0.5, 1]);
  expect(file.length).toBe(40);
});

test("until it is finished no file is there, and one that is given up leaves nothing behind", async () => {
  const folder = testFolder();
  const path = join(folder, "take.wav");
  const writer = await createSoundWriter(path, options());
  await writer.write([LEFT, RIGHT]);
  expect(readdirSync(folder)).not.toContain("take.wav");
  await writer.discard();
  // The signal is checked before the first block, when the unfinished file already exists and has
  // to be removed.
  const cancelled = writeSound(path, options(), [[LEFT, RIGHT]], AbortSignal.abort());
  await expect(cancelled).rejects.toMatchObject({ name: "AbortError" });
  expect(readdirSync(folder)).toEqual([]);
});

test("a sound that finds no room for its heading leaves no empty file behind", async () => {
  const folder = testFolder();
  // Opened only to reach the prototype that file handles share.
  await using file = await open(import.meta.filename);
  const noRoom = Object.assign(new Error("no space left on device"), { code: "ENOSPC" });
  // Just the next write fails, which is that of the heading, after the new file has been created.
  vi.spyOn(Object.getPrototypeOf(file), "write").mockRejectedValueOnce(noRoom);
  await expect(createGrowingSound(join(folder, "take.wav"), options())).rejects.toThrow("no space left");
  expect(readdirSync(folder)).toEqual([]);
});
