import type { AudioHostErrorCode } from "@corvane/agent/audioEngine";

/** An error about a sound file: the code is for the caller, the message for a person. */
export class SoundFileError extends Error {
  override readonly name = "SoundFileError";
  readonly code: AudioHostErrorCode;

  constructor(code: AudioHostErrorCode, message: string, cause?: unknown) {
    super(message, { cause });
    this.code = code;
  }
}

export function damaged(message: string, cause?: unknown): SoundFileError {
  return new SoundFileError("decode_failed", message, cause);
}
