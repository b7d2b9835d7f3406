import { lstatSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { LOG_TAG } from "../logTag.ts";
import { resolveOfflineOutputAllowedRoots } from "../paths/offlineOutputPath.ts";

/** The host names recorded takes otherwise, so that one which was cut off can be brought back. */
const STALE_OFFLINE_FILE_PATTERNS = [
  /^render-.+/,
  /^export-.+/,
  /^listening-.+/,
  /\.partial$/,
  /^\.ravo-audio-host-.+\.tmp$/,
];

/** Removes what an earlier run left behind, and answers how many files that were. */
export function sweepStaleOfflineRenders(userDataPath: string): number {
  let removed = 0;
  for (const root of resolveOfflineOutputAllowedRoots(userDataPath)) {
    for (const name of namesIn(root)) {
      if (!STALE_OFFLINE_FILE_PATTERNS.some((pattern) => pattern.test(name))) continue;
      const path = join(root, name);
      try {
        if (!lstatSync(path).isFile()) continue;
        rmSync(path);
        removed += 1;
      } catch (error) {
        console.debug(LOG_TAG, `"${path}" stays:`, error);
      }
    }
  }
  return removed;
}

function namesIn(folder: string): string[] {
  try {
    return lstatSync(folder).isDirectory() ? readdirSync(folder) : [];
  } catch {
    return [];
  }
}
