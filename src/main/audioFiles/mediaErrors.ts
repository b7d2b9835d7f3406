/*
 * Turns what fails during an import or a recording into a code and a sentence that can be shown.
 * Errors are thrown with a code, and answerMediaFailure logs the whole error before
 * mapMediaIpcError reduces it to that pair. The mapping goes from the particular to the general:
 * causes with advice of their own come first, then faults in storing or reading, and last the
 * fixed sentence for the code.
 */
import { INCOMPLETE_SOUND_MESSAGE, type MediaFailure, type MediaFailureCode } from "@corvane/agent";
import { AUDIO_FILE_MAX_BYTES } from "@corvane/agent-contracts";
import { isRecord } from "@corvane/sound-catalog";
import { isAudioHostDown } from "../audioSidecar/index.ts";
import { whyNotRead, whyNotStored } from "../localProject/storageFaults.ts";

export class AudioImportError extends Error {
  override readonly name = "AudioImportError";
  readonly code: MediaFailureCode;

  constructor(message: string, code: MediaFailureCode = "import_failed", options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

export class AudioRecordingError extends Error {
  override readonly name = "AudioRecordingError";
  readonly code: MediaFailureCode;

  constructor(message: string, code: MediaFailureCode = "capture_failed", options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

/** What the page is told. Paths and causes go to the log only. */
export const STABLE_MESSAGES: Readonly<Record<MediaFailureCode, string>> = Object.freeze({
  cancelled: "Audio import was canceled.",
  too_large: `Audio file exceeds the import size limit of ${AUDIO_FILE_MAX_BYTES / 1024 / 1024} MB or about 90 minutes.`,
  unsupported_format: "Unsupported audio format.",
  probe_failed: "Audio file could not be analyzed.",
  decode_failed: "Audio file couldn't be read.",
  import_failed: "Audio import failed.",
  capture_failed: "Audio capture failed.",
  not_active: "No active audio capture.",
  invalid_input: "Media request input is invalid.",
  unknown: "Media operation failed.",
});

const INCOMPLETE =
  "Audio file is incomplete: it wasn't copied or saved to its end. Copy or export it again, then import it.";

const ENGINE_DOWN =
  "Audio import and capture need the audio engine, which isn’t running. Press Play to start it again, then try again.";

const NO_INPUT =
  "Audio capture needs a sound card with an input, and none could be opened. Connect one or choose another, then try again.";

/**
 * Shared with the code that refuses a second take: mapMediaIpcError knows this case by its text
 * alone, as the error's code is just the general capture_failed.
 */
export const OTHER_TAKE_RUNS = "Another take is being recorded";
const BUSY = "Audio capture is busy with another recording. Stop that one first, then start again.";

const LINK =
  "Audio file can’t be imported: it’s only a link. Choose the file that it leads to, or drop the link into the studio.";

/** Any error that carries one of the known codes gives it, such as those of the audio host. */
export function mapMediaIpcError(error: unknown): { code: MediaFailureCode; message: string } {
  // Trimmed and in lower case, so that "ELOOP" is found as "eloop" below. An error without a text
  // for its code gets an empty one, and ends as unknown unless a check below knows it otherwise.
  const carried = isRecord(error) && typeof error.code === "string" ? error.code.trim().toLowerCase() : "";
  if (carried === "input_unavailable") return { code: "capture_failed", message: NO_INPUT };
  if (isRecord(error) && error.message === OTHER_TAKE_RUNS) return { code: "capture_failed", message: BUSY };
  if (carried === "eloop") return { code: "unknown", message: LINK };
  if (isAudioHostDown(error)) return { code: "unknown", message: ENGINE_DOWN };
  if (isIncompleteSound(error)) return { code: "decode_failed", message: INCOMPLETE };
  // Own keys only: a plain lookup would also accept an inherited name such as "constructor".
  const code = Object.hasOwn(STABLE_MESSAGES, carried) ? (carried as MediaFailureCode) : "unknown";
  // A fault in storing keeps the code found above and changes only the sentence, while one in
  // reading turns the code into import_failed. Storing wins if both give a reason.
  const [notStored, notRead] = [whyNotStored(error), whyNotRead(error)];
  if (notStored) return { code, message: `Audio files can’t be saved: ${notStored}` };
  if (notRead) return { code: "import_failed", message: `Audio file can’t be read: ${notRead}` };
  return { code, message: STABLE_MESSAGES[code] };
}

/**
 * Compares the whole text, so an error that wraps this one under another message isn't recognized.
 */
export const isIncompleteSound = (error: unknown): boolean =>
  isRecord(error) && error.message === INCOMPLETE_SOUND_MESSAGE;

export function answerMediaFailure(error: unknown, channel: string): MediaFailure {
  console.error(`[trusted-media:${channel}]`, error);
  const { code, message } = mapMediaIpcError(error);
  return { ok: false, code, error: message };
}
