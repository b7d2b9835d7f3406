/*
 * Keeps audio measurements as JSON files and hands one back only if its version, key and evidence
 * still hold. Reading and writing share the key check and the path made from the key. A write goes
 * to a temporary file that is then renamed, so that a reader doesn't meet half an entry. Reading
 * answers null where writing throws.
 */
import { createHash, randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import type { AudioAnalysisCacheEntry, AudioAnalysisCacheKey } from "@corvane/agent";
import {
  AUDIO_EVIDENCE_MAX_RESULT_BYTES,
  isAudioEvidenceWarning,
  isSignalEvidence,
  validateAudioEvidencePayload,
} from "@corvane/agent-contracts";
import { isRecord } from "@corvane/sound-catalog";

// What analyses have measured, so that nobody waits for the same one twice. An entry lies under the digest of its key's
// text: the same key with its fields in another order is another one.

export const CACHE_DIRECTORY = "audio-analysis-cache";
/**
 * The file holds the version and the key besides the entry, so the reader allows this much more
 * than the evidence limit.
 */
export const CACHE_ENTRY_OVERHEAD_BYTES = 2048;
/**
 * The version isn't part of the file name: after a change the old entry counts as missing and the
 * next write replaces it.
 */
const VERSION = 3;
const MAX_WARNINGS = 16;

/** Null for whatever can't be read; then the analysis is made anew. */
export function readAudioAnalysisCache(userDataPath: string, key: unknown): AudioAnalysisCacheEntry | null {
  if (!isKey(key)) return null;
  try {
    const path = pathOf(userDataPath, key);
    // Asked before reading, so that an oversized file is never loaded or parsed.
    if (statSync(path).size > AUDIO_EVIDENCE_MAX_RESULT_BYTES + CACHE_ENTRY_OVERHEAD_BYTES) return null;
    const stored: unknown = JSON.parse(readFileSync(path, "utf8"));
    if (!isRecord(stored) || stored.version !== VERSION || JSON.stringify(stored.key) !== JSON.stringify(key)) {
      return null;
    }
    // The file may have changed on disk, so its entry passes the same checks as before writing.
    return isCacheEntry(stored.entry) && validateAudioEvidencePayload(stored.entry).ok ? stored.entry : null;
  } catch {
    return null;
  }
}

export function writeAudioAnalysisCache(userDataPath: string, key: unknown, entry: unknown): void {
  if (!isKey(key) || !isCacheEntry(entry)) throw new Error("Audio analysis cache entry is malformed");
  const validation = validateAudioEvidencePayload(entry);
  if (!validation.ok) throw new Error(validation.error.message);
  const path = pathOf(userDataPath, key);
  mkdirSync(dirname(path), { recursive: true });
  // It lies in the same folder, so the rename stays within one file system. The random part keeps
  // two writers of one key apart.
  const unfinished = join(dirname(path), `.${basename(path)}.${randomUUID()}.tmp`);
  try {
    writeFileSync(unfinished, JSON.stringify({ version: VERSION, key, entry }), { flag: "wx" });
    replace(unfinished, path);
  } catch (error) {
    removeQuietly(unfinished);
    throw error;
  }
}

/** Not every system puts a file in the place of another. */
function replace(from: string, to: string): void {
  try {
    renameSync(from, to);
  } catch (error) {
    // With these codes the target may be in the way, so it is removed and the rename tried once
    // more. A reader in between finds no entry, which only costs a new analysis.
    if (!["EEXIST", "EPERM", "EACCES"].includes((error as NodeJS.ErrnoException).code ?? "")) throw error;
    rmSync(to, { force: true });
    renameSync(from, to);
  }
}

/**
 * It doesn't throw, so the caller gets the error of the write and not that of the clean-up.
 */
function removeQuietly(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch (error) {
    console.debug(`[audio-analysis-cache] "${path}" stays:`, error);
  }
}

function pathOf(userDataPath: string, key: AudioAnalysisCacheKey): string {
  const digest = createHash("sha256").update(JSON.stringify(key)).digest("hex");
  return join(userDataPath, CACHE_DIRECTORY, `${digest}.json`);
}

/**
 * The range must hold at least one frame: 0 to 1 passes, 0 to 0 doesn't. Further fields aren't
 * refused, but they change the digest.
 */
function isKey(value: unknown): value is AudioAnalysisCacheKey {
  if (!isRecord(value)) return false;
  const { contentHash, sourceStartFrame, sourceEndFrame, evidenceProfile, analyzerVersion } = value;
  return (
    typeof contentHash === "string" &&
    /^[0-9a-f]{64}$/.test(contentHash) &&
    Number.isInteger(sourceStartFrame) &&
    Number.isInteger(sourceEndFrame) &&
    (sourceStartFrame as number) >= 0 &&
    (sourceEndFrame as number) > (sourceStartFrame as number) &&
    evidenceProfile === "content" &&
    typeof analyzerVersion === "string" &&
    analyzerVersion.length >= 1 &&
    analyzerVersion.length <= 128
  );
}

function isCacheEntry(value: unknown): value is AudioAnalysisCacheEntry {
  return (
    isRecord(value) &&
    isSignalEvidence(value.evidence) &&
    Array.isArray(value.warnings) &&
    value.warnings.length <= MAX_WARNINGS &&
    value.warnings.every(isAudioEvidenceWarning)
  );
}
