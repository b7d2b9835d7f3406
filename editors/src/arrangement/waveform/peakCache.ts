/*
 * Holds the outlines of recently read sounds in memory and gets others through the desktop bridge.
 * A load looks among the held entries first, then among the running reads, and only then starts a
 * read, which checks the reply before storing it. Failures come back as results with an error, not
 * as rejections.
 */
import type { PeakCacheEntry } from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";
import { errorMessageOf } from "@corvane/page/log";
import { isRecord } from "@corvane/sound-catalog";

export type { PeakCacheEntry };

export const PEAK_CACHE_ENTRY_VERSION = 3;
export const PEAK_CACHE_CAPACITY = 32;

export type PeakCacheResult =
  /** Null: nobody has made the outline of this sound yet. */
  { readonly ok: true; readonly entry: PeakCacheEntry | null } | { readonly ok: false; readonly error: string };

const READ_FAILED = "Failed to read peak cache";
const NUMBERS = ["channels", "sampleRate", "frameCount", "durationSeconds", "createdAt"] as const;

/**
 * A Map keeps the order of insertion, and store relies on it to find the oldest entry.
 */
const entries = new Map<string, PeakCacheEntry>();
const reading = new Map<string, Promise<PeakCacheResult>>();

export const cachedPeakEntry = (contentHash: string): PeakCacheEntry | undefined => entries.get(contentHash);

/** The outline of a sound, by the hash of its file. However many ask at once, it is read once. */
export function loadPeakCacheEntry(contentHash: string): Promise<PeakCacheResult> {
  const entry = entries.get(contentHash);
  if (entry) return Promise.resolve({ ok: true, entry });
  const running = reading.get(contentHash);
  if (running) return running;
  // Removed after a failure too, so the next call tries again. The removal runs in a later
  // microtask, and so after the read has been added below.
  const read = readPeakCacheFromBridge(contentHash).finally(() => reading.delete(contentHash));
  reading.set(contentHash, read);
  return read;
}

/**
 * A direct call passes by the held entries and the running reads: it asks the bridge each time and
 * replaces what is held.
 */
export async function readPeakCacheFromBridge(contentHash: string): Promise<PeakCacheResult> {
  const audioImport = desktopBridge()?.audioImport;
  if (!audioImport?.readPeakCache) {
    return { ok: false, error: "Peak cache is only available in the desktop app" };
  }
  try {
    const reply = await audioImport.readPeakCache({ contentHash });
    if (!reply.ok) return { ok: false, error: reply.error || READ_FAILED };
    const entry = parsePeakCacheEntry(reply.entry);
    if (entry && entry.contentHash !== contentHash) return { ok: false, error: "Peak cache entry hash mismatch" };
    // Null isn't stored, so an outline that is made later is found by the next load.
    if (entry) store(entry);
    return { ok: true, entry };
  } catch (error) {
    return { ok: false, error: errorMessageOf(error, READ_FAILED) };
  }
}

/** Null for anything else, and for entries of other versions: the main process makes them anew. */
export function parsePeakCacheEntry(value: unknown): PeakCacheEntry | null {
  if (!isRecord(value) || value.version !== PEAK_CACHE_ENTRY_VERSION || typeof value.contentHash !== "string")
    return null;
  const { contentHash, min, max } = value;
  // Both lists are read by the same column number, so they must be equally long.
  if (!Array.isArray(min) || !Array.isArray(max) || min.length === 0 || min.length !== max.length) return null;
  if (NUMBERS.some((field) => typeof value[field] !== "number")) return null;
  // Copies the named fields only, so that anything else in the reply isn't held in memory.
  const numbers = Object.fromEntries(NUMBERS.map((field) => [field, value[field]]));
  return { version: PEAK_CACHE_ENTRY_VERSION, contentHash, min, max, ...numbers } as PeakCacheEntry;
}

function store(entry: PeakCacheEntry): void {
  // Setting a key that exists would leave it in its old place. Deleting it first moves it to the
  // end, as the newest.
  entries.delete(entry.contentHash);
  entries.set(entry.contentHash, entry);
  // Each call adds one entry at most, so removing one is enough: the 33rd pushes out the first.
  // Reading an entry doesn't renew it, so the one stored longest ago goes, however often it is
  // used.
  const [oldest] = entries.size > PEAK_CACHE_CAPACITY ? entries.keys() : [];
  if (oldest !== undefined) entries.delete(oldest);
}
