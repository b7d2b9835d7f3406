import { existsSync, readFileSync } from "node:fs";
import { mkdir, rename, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { PeakCacheEntry, SampleFilePeaks } from "@corvane/agent";
import { isFiniteNumber, isRecord, whenFree } from "@corvane/sound-catalog";
import { assertSafeContentHash } from "../localProject/assetFiles/assetPaths.ts";

// The outlines of sounds, by what they hold: an entry serves every project, and outlives them.

export const AUDIO_PEAK_CACHE_VERSION = 3;
export const PEAK_CACHE_DIR_NAME = "peak-cache";

export function resolvePeakCachePath(userDataPath: string, contentHash: string): string {
  assertSafeContentHash(contentHash);
  return join(userDataPath, PEAK_CACHE_DIR_NAME, contentHash.slice(0, 2), `${contentHash}.json`);
}

/** Null for what can't be an entry, which is then made anew. Fails only for a hash that is none. */
export function readPeakCacheEntry(userDataPath: string, contentHash: string): PeakCacheEntry | null {
  const path = resolvePeakCachePath(userDataPath, contentHash);
  if (!existsSync(path)) return null;
  try {
    return parsePeakCacheEntry(JSON.parse(readFileSync(path, "utf8")), contentHash);
  } catch {
    return null;
  }
}

/** A reader finds the earlier entry or this one, never half of it. One write at a time for each content. */
export async function writePeakCacheEntry(userDataPath: string, entry: PeakCacheEntry): Promise<string> {
  const path = resolvePeakCachePath(userDataPath, entry.contentHash);
  await mkdir(dirname(path), { recursive: true });
  const unfinished = `${path}.${process.pid}.tmp`;
  await writeFile(unfinished, JSON.stringify(entry));
  await whenFree(() => rename(unfinished, path));
  return path;
}

export function parsePeakCacheEntry(value: unknown, contentHash: string): PeakCacheEntry | null {
  if (!isRecord(value) || value.version !== AUDIO_PEAK_CACHE_VERSION || value.contentHash !== contentHash) return null;
  const peaks = parseSidecarPeakArrays(value);
  const { channels, sampleRate, frameCount, durationSeconds, createdAt } = value;
  if (!peaks || !isNumber(channels) || !isNumber(sampleRate) || !isNumber(frameCount)) return null;
  if (!isNumber(durationSeconds) || !isNumber(createdAt)) return null;
  return {
    version: AUDIO_PEAK_CACHE_VERSION,
    contentHash,
    ...peaks,
    channels,
    sampleRate,
    frameCount,
    durationSeconds,
    createdAt,
  };
}

/** What the audio host leaves in a file when it has looked at a sound. */
export function parseSidecarPeakArrays(value: unknown): SampleFilePeaks | null {
  if (!isRecord(value)) return null;
  const { min, max } = value;
  return isFiniteNumbers(min) && isFiniteNumbers(max) && min.length > 0 && min.length === max.length
    ? { min, max }
    : null;
}

const isNumber = (value: unknown): value is number => typeof value === "number";

const isFiniteNumbers = (value: unknown): value is number[] => Array.isArray(value) && value.every(isFiniteNumber);
