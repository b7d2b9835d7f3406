import { AudioSidecarError } from "@corvane/agent";

const DOWN_CODES: readonly string[] = [
  "binary_not_found",
  "binary_not_executable",
  "spawn_failed",
  "unsupported_version",
  "protocol_error",
  "shutdown_in_progress",
  "sidecar_exited",
];

/** Whether the audio host couldn't be started, or has ended meanwhile: nothing is known then of what it was asked about. */
export const isAudioHostDown = (error: unknown): boolean =>
  error instanceof AudioSidecarError && DOWN_CODES.includes(error.code);
