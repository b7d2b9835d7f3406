import type { AudioHostError, AudioHostErrorCode } from "@corvane/agent/audioEngine";
import { errorMessage } from "@corvane/sound-catalog";
import { unwritableCode } from "../files/putFile.ts";
import { SoundFileError } from "../files/soundFileError.ts";

/** Why a request is refused: the code is for the caller, the message for a person. */
export class HostError extends Error {
  override readonly name = "HostError";
  readonly code: string;
  /** The same request may succeed later, or with other members. */
  readonly recoverable: boolean;

  constructor(code: AudioHostErrorCode | (string & {}), message: string, recoverable = true) {
    super(message);
    this.code = code;
    this.recoverable = recoverable;
  }
}

export function invalidRequest(message: string): HostError {
  return new HostError("invalid_request", message);
}

/**
 * As it is sent, to another thread or to the studio. Of what Node and the system say, callers only know that the disk is
 * full: nobody but the user can mend that.
 */
export function describeError(error: unknown): AudioHostError {
  const message = errorMessage(error);
  if (error instanceof HostError) return { code: error.code, message, recoverable: error.recoverable };
  if (error instanceof SoundFileError) return { code: error.code, message, recoverable: true };
  const isDiskFull = error instanceof Error && unwritableCode(error) === "disk_full";
  return isDiskFull
    ? { code: "disk_full", message, recoverable: true }
    : { code: "runtime_error", message, recoverable: false };
}

/** Turns the plain error of a check into a refusal. */
export function refuseUnless<Value>(check: () => Value): Value {
  try {
    return check();
  } catch (error) {
    throw invalidRequest((error as Error).message);
  }
}
