/*
 * Defines the errors that a media workflow may show and keeps all other error texts out of them.
 * Errors made here are frozen and remembered in a set; toMediaWorkflowError lets those through and
 * replaces anything else with the fixed message of a code. Calls that come at the wrong time are
 * thrown as MediaWorkflowTransitionError, which can be turned into such an error.
 */
import type { MediaActionLifecyclePhase } from "@corvane/agent-contracts";

export const MEDIA_WORKFLOW_ERROR_MESSAGES = {
  INVALID_TRANSITION: "The media workflow cannot perform that operation now.",
  REENTRANT_TRANSITION: "Another media workflow operation is already in progress.",
  PERMISSION_DENIED: "Media device permission was denied.",
  DEVICE_UNAVAILABLE: "The requested media device is unavailable.",
  PICKER_ERROR: "The audio picker could not complete the import.",
  PICKER_UNSUPPORTED: "Audio picking is not supported in this environment.",
  CAPTURE_ERROR: "Media capture could not be completed.",
  COMMIT_ERROR: "The media result could not be saved.",
  CLEANUP_ERROR: "Media cleanup did not complete.",
  INVALID_INPUT: "The media workflow input is invalid.",
  PATH_LEAK: "The media result was not safe to expose.",
  UNKNOWN: "The media workflow could not be completed.",
} as const;

export type MediaWorkflowErrorCode = keyof typeof MEDIA_WORKFLOW_ERROR_MESSAGES;

/** What may be told about a failure. */
export interface MediaWorkflowError {
  readonly code: MediaWorkflowErrorCode;
  readonly message: string;
  readonly retryable: boolean;
}

/** Tells them from other errors that happen to have a code and a message. */
const workflowErrors = new WeakSet<object>();

export function mediaWorkflowError(
  code: MediaWorkflowErrorCode,
  message: string,
  retryable = false,
): MediaWorkflowError {
  const error = Object.freeze({ code, message, retryable });
  workflowErrors.add(error);
  return error;
}

export const mediaWorkflowErrorFromCode = (code: MediaWorkflowErrorCode, retryable = false): MediaWorkflowError =>
  mediaWorkflowError(code, MEDIA_WORKFLOW_ERROR_MESSAGES[code], retryable);

/** The text of any other error may hold paths and is never shown. */
export function toMediaWorkflowError(
  value: unknown,
  code: MediaWorkflowErrorCode = "UNKNOWN",
  retryable = false,
): MediaWorkflowError {
  // The set compares by identity, so a copy with the same fields counts as unknown.
  const isKnown = typeof value === "object" && value !== null && workflowErrors.has(value);
  // A known error keeps its own code, and the arguments apply only to others: an Error with the
  // text "/home/me is full" and COMMIT_ERROR becomes "The media result could not be saved."
  return isKnown ? (value as MediaWorkflowError) : mediaWorkflowErrorFromCode(code, retryable);
}

/** The workflow was asked for a step that it can't take now. */
export class MediaWorkflowTransitionError extends Error {
  override readonly name = "MediaWorkflowTransitionError";
  readonly code: "INVALID_TRANSITION" | "REENTRANT_TRANSITION";
  readonly from: MediaActionLifecyclePhase;
  readonly to: MediaActionLifecyclePhase;

  constructor(
    code: MediaWorkflowTransitionError["code"],
    message: string,
    from: MediaActionLifecyclePhase,
    to: MediaActionLifecyclePhase,
  ) {
    super(message);
    this.code = code;
    this.from = from;
    this.to = to;
  }

  /**
   * Keeps the detailed message with its phases, which the function of the same name would replace,
   * since this class isn't in the set.
   */
  toMediaWorkflowError(): MediaWorkflowError {
    return mediaWorkflowError(this.code, this.message);
  }
}
