/*
 * Lists the crash dumps that lie directly in a directory, with their size and time of change.
 * Names are filtered by extension first, then each file is examined on its own, so one that can't
 * be read is left out without losing the others.
 */
import { lstatSync, readdirSync } from "node:fs";
import { extname, join } from "node:path";

export interface CrashDumpSummary {
  filename: string;
  mtimeMs: number;
  sizeBytes: number;
}

const DUMP_EXTENSIONS = [".dmp", ".dump"];

/** Newest first; none where there is no such directory. */
export function listCrashDumpSummaries(directory: string | null | undefined): CrashDumpSummary[] {
  if (!directory) return [];
  return namesIn(directory)
    .filter((name) => DUMP_EXTENSIONS.includes(extname(name).toLowerCase()))
    .flatMap((filename) => summarize(directory, filename))
    .sort((a, b) => b.mtimeMs - a.mtimeMs);
}

function namesIn(directory: string): string[] {
  try {
    return readdirSync(directory);
  } catch {
    return [];
  }
}

function summarize(directory: string, filename: string): CrashDumpSummary[] {
  try {
    // `lstat` doesn't follow links, so a symbolic link with a dump's name is left out, as a
    // directory is.
    const entry = lstatSync(join(directory, filename));
    return entry.isFile() ? [{ filename, mtimeMs: entry.mtimeMs, sizeBytes: entry.size }] : [];
  } catch (error) {
    console.debug(`[diagnostics] Could not examine the crash dump ${filename}:`, error);
    return [];
  }
}
