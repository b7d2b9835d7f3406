/*
 * Names the files in which playback plans are handed over, and checks that a path lies in their
 * folder. A new name goes through the same check as a path that is given.
 */
import { randomUUID } from "node:crypto";
import { mkdirSync } from "node:fs";
import { join, resolve } from "node:path";
import { isPathContainedInRoot } from "../../paths/isPathContainedInRoot.ts";
import { assertPlainAbsolutePath, type PathPolicy } from "./confinement.ts";

/** What is too long for a request's line. */
export const PLAYBACK_PLAN_INPUT_DIR_NAME = "audio-playback-plan-input";

export class PlaybackPlanInputPathError extends Error {
  override readonly name = "PlaybackPlanInputPathError";
}

const POLICY: PathPolicy = { subject: "playback plan input path", PathError: PlaybackPlanInputPathError };

export function resolvePlaybackPlanInputAllowedRoots(userDataPath: string): string[] {
  return [resolve(userDataPath, PLAYBACK_PLAN_INPUT_DIR_NAME)];
}

/** Links are not looked for: only the main process writes there. */
export function assertPlaybackPlanInputPathAllowed(path: string, roots: readonly string[]): string {
  // This has to come first: resolve would complete a relative path from the working directory.
  assertPlainAbsolutePath(path, POLICY);
  // The answer is the resolved path, not the real one, so links in it stay.
  if (roots.some((root) => isPathContainedInRoot(root, path))) return resolve(path);
  throw new PlaybackPlanInputPathError(`playback plan input path is outside approved cache roots: ${path}`);
}

export function allocatePlaybackPlanInputPath(userDataPath: string): string {
  const roots = resolvePlaybackPlanInputAllowedRoots(userDataPath);
  // Makes the folder, or leaves it as it is. The file itself isn't made here.
  mkdirSync(roots[0], { recursive: true });
  return assertPlaybackPlanInputPathAllowed(join(roots[0], `plan-${randomUUID()}.json`), roots);
}
