import { randomUUID } from "node:crypto";
import { existsSync, lstatSync, realpathSync } from "node:fs";
import { mkdir, readdir, rm } from "node:fs/promises";
import { basename, join, resolve } from "node:path";
import { AUDIO_RECORDING_CAPTURE_DIR_NAME, resolveAudioRecordingAllowedRoots } from "../../audioSidecar/index.ts";
import { isPathContainedInRoot } from "../../paths/isPathContainedInRoot.ts";
import { takeRecordPath } from "./takeRecord.ts";

export class AudioRecordingPathError extends Error {
  override readonly name = "AudioRecordingPathError";
}

const OWNED_FILE = /^([0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12})\.wav$/i;

/** Whether a file in the capture folder is one that this program may delete. */
export function isServiceOwnedCaptureFilename(name: string): boolean {
  return OWNED_FILE.test(name);
}

/** The path of a new take, whose file the audio host writes. */
export async function allocateAudioRecordingCapturePath(
  userDataPath: string,
  takeId: string = randomUUID(),
): Promise<string> {
  await mkdir(join(userDataPath, AUDIO_RECORDING_CAPTURE_DIR_NAME), { recursive: true });
  return join(requireCaptureRoot(userDataPath), `${takeId}.wav`);
}

export function requireCaptureRoot(userDataPath: string): string {
  const root = resolveContainedCaptureRoot(userDataPath);
  if (root === null) throw new AudioRecordingPathError("Audio capture root is not a contained directory");
  return root;
}

/** The folder's real path. Null when it leads out of the user's data, or isn't there. */
export function resolveContainedCaptureRoot(userDataPath: string): string | null {
  try {
    const folder = join(userDataPath, AUDIO_RECORDING_CAPTURE_DIR_NAME);
    if (!lstatSync(folder).isDirectory()) return null;
    const [root, data] = [realpathSync(folder), realpathSync(userDataPath)];
    return isPathContainedInRoot(data, root) ? root : null;
  } catch {
    return null;
  }
}

/** True when an owned take is gone now. */
export async function deleteAudioRecordingCapture(userDataPath: string, path: string | undefined): Promise<boolean> {
  try {
    if (!path || !isServiceOwnedCaptureFilename(basename(path))) return false;
    const file = resolve(path);
    const roots = resolveAudioRecordingAllowedRoots(userDataPath);
    if (!roots.some((root) => isPathContainedInRoot(root, file))) return false;
    if (!lstatSync(file).isFile()) return false;
    await rm(file);
    return !existsSync(file);
  } catch {
    return false;
  }
}

/** Deletes the takes that an earlier run had no more use for. Those that somebody still waits for have their records. */
export async function cleanupIncompleteAudioRecordingCaptures(
  userDataPath: string,
): Promise<{ deleted: number; errors: number }> {
  const counts = { deleted: 0, errors: 0 };
  const root = resolveContainedCaptureRoot(userDataPath);
  if (root === null) return counts;
  try {
    for (const entry of await readdir(root, { withFileTypes: true })) {
      const takeId = OWNED_FILE.exec(entry.name)?.[1];
      if (!takeId || existsSync(takeRecordPath(root, takeId))) continue;
      if (entry.isSymbolicLink()) counts.errors += 1;
      else if (entry.isFile()) {
        const isDeleted = await deleteAudioRecordingCapture(userDataPath, join(root, entry.name));
        counts[isDeleted ? "deleted" : "errors"] += 1;
      }
    }
  } catch {
    counts.errors += 1;
  }
  return counts;
}
