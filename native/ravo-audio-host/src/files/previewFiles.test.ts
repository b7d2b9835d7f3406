/*
 * Checks how PreviewFiles shares, drops and refuses decoded files, using the real loader on real
 * files. The tests vary modifiedMs to make one file on disk count as several, because the path,
 * the size and the time of change together form the key.
 */
import { truncateSync } from "node:fs";
import { expect, test } from "vitest";
import { loadPreview } from "./loadSample.ts";
import { PreviewFiles } from "./previewFiles.ts";
import { TONE_FILES, testFile, wav } from "./testing/soundFiles.ts";

const [absolutePath] = TONE_FILES;
const options = { absolutePath, format: "flac", sizeBytes: 4543, modifiedMs: 1 };

test("a file is decoded once, and again when it has changed", async () => {
  const previews = new PreviewFiles(loadPreview);
  const first = await previews.load({ ...options, previewId: "fb-1" });
  expect(first).toEqual({
    previewId: "fb-1",
    cached: false,
    channels: 2,
    sampleRate: 22_050,
    frameCount: 4410,
    durationSeconds: 0.2,
  });
  // Another preview of the same file shares its buffer; only the id in the answer differs.
  expect(await previews.load({ ...options, previewId: "fb-2" })).toEqual({ ...first, previewId: "fb-2", cached: true });
  expect(previews.bufferOf("fb-2")).toBe(previews.bufferOf("fb-1"));
  expect(await previews.load({ ...options, previewId: "fb-2", modifiedMs: 2 })).toMatchObject({ cached: false });
  // fb-2 has moved to the new entry, while fb-1 still holds the old one.
  expect(previews.bufferOf("fb-2")).not.toBe(previews.bufferOf("fb-1"));
  expect(previews.bufferOf("fb-3")).toBeUndefined();
});

test("memory is kept for the files that were used last", async () => {
  const previews = new PreviewFiles(loadPreview);
  // Each takes 120 MB once it is decoded.
  const long = testFile(wav(1, 1, 8000, 8, new Uint8Array(30_000_000)));
  const load = (id: string, modifiedMs: number) =>
    previews.load({ previewId: id, absolutePath: long, format: "wav", sizeBytes: 1, modifiedMs });
  await load("a", 1);
  await load("b", 2);
  // Using "a" again makes "b" the oldest. With "c" there would be 360 MB, over the limit of 256
  // MiB, so "b" goes and 240 MB stay.
  await load("a", 1);
  await load("c", 3);
  expect(["a", "b", "c"].map((id) => previews.bufferOf(id) !== undefined)).toEqual([true, false, true]);
});

test("refusals carry the codes that the file browser knows, and a failed file can be tried again", async () => {
  const previews = new PreviewFiles(loadPreview);
  const load = (fields: object) => previews.load({ ...options, previewId: "fb-1", ...fields });
  await expect(load({ format: "m4a" })).rejects.toMatchObject({ code: "unsupported_format" });
  await expect(load({ sizeBytes: 256 * 1024 * 1024 + 1 })).rejects.toMatchObject({ code: "too_large" });
  const damaged = { absolutePath: testFile(new Uint8Array(100)) };
  await expect(load(damaged)).rejects.toMatchObject({ code: "undecodable" });
  // A failed load is dropped, so this reads the file anew instead of sharing the rejected promise.
  await expect(load(damaged)).rejects.toMatchObject({ code: "undecodable" });
  // 19 hours, of which the disk holds only the beginning.
  const long = Buffer.from(wav(1, 1, 8000, 8, new Uint8Array(1)));
  const dataBytes = 2 ** 29 + 2;
  // The tag "data" is followed by four bytes of length, then by the samples.
  const dataStart = long.indexOf("data") + 8;
  long.writeUInt32LE(dataBytes, dataStart - 4);
  const absolutePath = testFile(long);
  // Lengthens the file with zeros to the size it states, or it would be refused as incomplete
  // instead of too large.
  truncateSync(absolutePath, dataStart + dataBytes);
  await expect(load({ absolutePath, format: "wav" })).rejects.toMatchObject({ code: "too_large" });

  // Not awaited, so that all three places for loading are taken when the fourth file is asked for.
  const loading = [1, 2, 3].map((modifiedMs) => load({ modifiedMs }));
  await expect(load({ modifiedMs: 4 })).rejects.toMatchObject({ code: "preview_busy" });
  // This file already has an entry, so it needs no place of its own.
  const joined = load({ modifiedMs: 1 });
  await Promise.all([...loading, joined]);
  await load({ modifiedMs: 4 });
});
