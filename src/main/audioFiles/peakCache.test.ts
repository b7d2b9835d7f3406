/*
 * Checks that outlines of sounds survive being written and read back, and that unusable entries
 * read as null instead of failing. Each case works in a temporary directory of its own, so no
 * entry of one can be found by another.
 */
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { PeakCacheEntry } from "@corvane/agent";
import { expect, it } from "vitest";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { readPeakCacheEntry, resolvePeakCachePath, writePeakCacheEntry } from "./peakCache.ts";

/**
 * 64 characters, 2 + 62. The differing first two show that the folder "0f" is named after the
 * start of the hash.
 */
const contentHash = `0f${"a".repeat(62)}`;
const entry: PeakCacheEntry = {
  version: 3,
  contentHash,
  min: [-1, -0.5],
  max: [1, 0.5],
  channels: 2,
  sampleRate: 48_000,
  frameCount: 96_000,
  durationSeconds: 2,
  createdAt: 1,
};

// Both writes go to the same path, so createdAt 1 must replace 0. A single file in the folder also
// proves that no temporary one stays behind.
it("keeps the latest outline of a sound", async () => {
  const userData = temporaryDirectory();
  await writePeakCacheEntry(userData, { ...entry, createdAt: 0 });
  const path = await writePeakCacheEntry(userData, entry);
  expect(path).toBe(join(userData, "peak-cache", "0f", `${contentHash}.json`));
  expect(readPeakCacheEntry(userData, contentHash)).toEqual(entry);
  expect(readdirSync(dirname(path))).toHaveLength(1);
  expect(() => readPeakCacheEntry(userData, "ABC")).toThrow('Unsafe content hash "ABC"');
});

// The last case is a text and is stored as it is: JSON that breaks off after 80 characters makes
// the parser throw, while the others parse and fail the checks of the fields.
it.each<[string, unknown]>([
  ["an older version", { ...entry, version: 2 }],
  ["another sound's", { ...entry, contentHash: "b".repeat(64) }],
  ["empty", { ...entry, min: [], max: [] }],
  ["uneven", { ...entry, max: [1] }],
  ["with a text for a number", { ...entry, channels: "2" }],
  ["cut off", JSON.stringify(entry).slice(0, 80)],
])("takes an entry that is %s for none", (_, stored) => {
  const userData = temporaryDirectory();
  const path = resolvePeakCachePath(userData, contentHash);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, typeof stored === "string" ? stored : JSON.stringify(stored));
  expect(readPeakCacheEntry(userData, contentHash)).toBeNull();
});

// The extra field does reach the disk, as the entry is written whole. It is dropped on reading.
it("hands on nothing but the fields of an entry", async () => {
  const userData = temporaryDirectory();
  await writePeakCacheEntry(userData, { ...entry, later: true } as never);
  expect(readPeakCacheEntry(userData, contentHash)).toEqual(entry);
});
