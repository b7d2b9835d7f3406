import { EdgeError, matchEdgeFailure, workingGenerationConflict } from "@corvane/agent";
import { AUDIO_FILE_MAX_BYTES, MIDI_FILE_MAX_BYTES } from "@corvane/agent-contracts";
import { messageOf, withFullStop } from "@corvane/page/log";

/** Its text names the file and is for the user. */
export class ImportFileError extends Error {
  override readonly name = "ImportFileError";
}

const [AUDIO_MB, MIDI_MB] = [AUDIO_FILE_MAX_BYTES, MIDI_FILE_MAX_BYTES].map((bytes) => bytes / 1024 / 1024);
const SIZE_LIMITS = `An audio file can have up to ${AUDIO_MB} MB and last about 90 minutes, a MIDI file can have up to ${MIDI_MB} MB.`;
export const MAKE_SMALLER = "Save long recordings as FLAC or MP3, or in parts, then import those.";

export const describeTooLarge = ({ length, 0: first }: readonly string[]): string =>
  `${length > 1 ? `${length} files are` : `“${first}” is`} too large to import. ${SIZE_LIMITS} ${MAKE_SMALLER}`;

/** Many files are named for one format and hold another, such as voice messages. */
export const CONVERT_UNREADABLE = "If it plays elsewhere, convert it to WAV, then import that.";

export function describeImportFailure(fileName: string, error: unknown): string {
  const file = `“${fileName}”`;
  switch (error instanceof EdgeError ? error.failure.code : null) {
    case "unsupported_type":
      return `${file} can't be imported here.`;
    case "too_large":
      return describeTooLarge([fileName]);
    case "undecodable":
      return `${file} couldn't be read as audio. ${CONVERT_UNREADABLE}`;
    case "incomplete":
      return `${file} is incomplete: it wasn't copied or saved to its end. Copy or export it again, then import it.`;
    case "disk_full":
      return `There is no room for ${file}: your disk is full. Make room on it, then try again.`;
    case "read_only":
      return `${file} couldn't be saved: the studio's folder can't be written to. Check that its disk is connected and who may change it, then try again.`;
    case "engine_down":
      return `${file} couldn't be imported: the audio engine isn't running. Press Play to start it again, then try again.`;
    case "permission_denied":
      return `Permission to read ${file} was denied.`;
    case "not_found":
    case "root_missing":
    case "root_not_found":
    case "path_escape":
      // Names from older systems can have letters in an encoding of their own: such files are listed, but not found.
      return fileName.includes("\uFFFD")
        ? `${file} has letters in its name that can't be read here. Rename it, then import it.`
        : `${file} could not be found.`;
    default:
      return `${file} couldn't be imported.`;
  }
}

/** Why a whole import came to nothing. One file that fails leaves out the others, too. */
export function describeFailedImport(error: unknown, fileCount: number): string {
  if (matchEdgeFailure(workingGenerationConflict, error)) {
    return "The project changed while importing, so nothing was imported. Try again.";
  }
  const reason = messageOf(error, "Import failed.");
  return fileCount > 1 ? `${withFullStop(reason)} None of the ${fileCount} files was imported.` : reason;
}
