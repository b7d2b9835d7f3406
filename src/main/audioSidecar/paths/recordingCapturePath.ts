import { existsSync, realpathSync } from "node:fs";
import { resolve } from "node:path";

export const AUDIO_RECORDING_CAPTURE_DIR_NAME = "audio-recording-captures";

/** Where the audio host may leave recorded takes: the folder, and its real path where that is another one. */
export function resolveAudioRecordingAllowedRoots(userDataPath: string): string[] {
  const root = resolve(userDataPath, AUDIO_RECORDING_CAPTURE_DIR_NAME);
  const canonical = existsSync(root) ? realpathSync(root) : root;
  return canonical === root ? [root] : [root, canonical];
}
