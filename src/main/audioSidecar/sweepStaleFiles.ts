import { lstatSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { LOG_TAG } from "./logTag.ts";
import { resolveOfflineOutputAllowedRoots } from "./paths/offlineOutputPath.ts";
import { resolvePlaybackPlanInputAllowedRoots } from "./paths/playbackPlanInputPath.ts";

// Files of single requests, which a studio that was killed has left behind. No other one runs in the same folder.

/** The host names recorded takes otherwise, so that one which was cut off can be brought back. */
const STALE_OFFLINE_FILE_PATTERNS = [
  /^render-.+/,
  /^export-.+/,
  /^listening-.+/,
  /\.partial$/,
  /^\.ravo-audio-host-.+\.tmp$/,
];

const STALE_PLAN_INPUT_PATTERNS = [/^plan-.+\.json$/];

/** What the audio host wrote. Answers how many files were removed, as the other one does. */
export function sweepStaleOfflineRenders(userDataPath: string): number {
  return sweep(resolveOfflineOutputAllowedRoots(userDataPath), STALE_OFFLINE_FILE_PATTERNS);
}

/** What it was to read. */
export function sweepStalePlanInputs(userDataPath: string): number {
  return sweep(resolvePlaybackPlanInputAllowedRoots(userDataPath), STALE_PLAN_INPUT_PATTERNS);
}

function sweep(roots: readonly string[], patterns: readonly RegExp[]): number {
  let removed = 0;
  for (const root of roots) {
    for (const name of namesIn(root)) {
      if (!patterns.some((pattern) => pattern.test(name))) continue;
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
