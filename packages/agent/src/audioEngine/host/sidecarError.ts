import { errorMessage } from "@corvane/sound-catalog";

/** The codes that the main process gives; a host's own codes are carried unchanged beside them. */
type AudioSidecarErrorCode =
  | "binary_not_found"
  | "binary_not_executable"
  | "spawn_failed"
  | "unsupported_version"
  | "protocol_error"
  | "invalid_response"
  | "shutdown_in_progress"
  | "sidecar_exited"
  | "timeout"
  | "canceled"
  | "AUDIO_ANALYSIS_CANCELED"
  | "invalid_request"
  | "runtime_error"
  | "output_too_large"
  | "analysis_lease_invalid"
  | "analysis_lease_closed"
  | "analysis_lease_collision"
  | "analysis_registration_failed"
  | "analysis_lease_cleanup_failed";

/** The codes with which the host refuses a request. Callers take any other code too. */
export type AudioHostErrorCode =
  | "unknown_command"
  | "invalid_request"
  | "unsupported_version"
  | "listening_busy"
  | "unknown_asset"
  | "sample_buffer_capacity"
  | "decode_failed"
  | "unsupported_format"
  | "too_large"
  | "undecodable"
  | "preview_busy"
  | "input_unavailable"
  | "output_unavailable"
  | "disk_full"
  | "recording_cut"
  | "canceled"
  | "AUDIO_ENGINE_BUSY"
  | "runtime_error";

/** The host says so of a file that was cut off. Its code is that of any file that can't be decoded. */
export const INCOMPLETE_SOUND_MESSAGE = "The file ends before its sound does: it wasn't copied or written to the end.";

export interface AudioHostError {
  code: AudioHostErrorCode | (string & {});
  message: string;
  recoverable: boolean;
}

interface AudioSidecarErrorOptions {
  recoverable?: boolean;
  /** Where the host's executable was looked for, when that is known. */
  binaryPath?: string;
  cause?: unknown;
}

export class AudioSidecarError extends Error {
  override readonly name = "AudioSidecarError";
  readonly code: string;
  readonly recoverable: boolean;
  readonly binaryPath?: string;

  constructor(
    code: AudioSidecarErrorCode | (string & {}),
    message: string,
    { recoverable = false, binaryPath, cause }: AudioSidecarErrorOptions = {},
  ) {
    super(message, { cause });
    this.code = code;
    this.recoverable = recoverable;
    this.binaryPath = binaryPath;
  }
}

/** How an audio channel tells the page of a failure. */
export interface AudioSidecarIpcError extends AudioHostError {
  binaryPath: string;
}

export type AudioSidecarIpcResult<Data = unknown> =
  { ok: true; data: Data } | { ok: false; error: AudioSidecarIpcError };

export function toAudioSidecarIpcError(error: unknown, binaryPath: string): AudioSidecarIpcError {
  if (error instanceof AudioSidecarError) {
    const { code, message, recoverable } = error;
    return { code, message, recoverable, binaryPath: error.binaryPath ?? binaryPath };
  }
  const message = errorMessage(error);
  return { code: "runtime_error", message, recoverable: false, binaryPath };
}
