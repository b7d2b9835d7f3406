/*
 * Gives the failures of attaching, reading, fetching and listening to an attachment their own
 * classes, which carry a fixed code or reason beside the message. The intake, reader and listening
 * code throw them, and chatAttachmentFailureOf turns them by class into plain objects for the
 * page. The cause stays on the error in the main process and isn't copied into those objects.
 */
import type {
  ChatAttachmentListeningFailureReason,
  ChatAttachmentNotAvailableReason,
  EdgeFailure,
} from "@corvane/agent";
import { ChatAttachmentsMissingError } from "../localProject/repository/chats/chatAttachmentBinding.ts";

type ChatAttachmentErrorCode =
  "project_not_found" | "unsupported_type" | "too_large" | "unreadable" | "failed_to_parse" | "storage_failed";

/** A file can't be attached. */
export class ChatAttachmentError extends Error {
  override readonly name = "ChatAttachmentError";
  readonly code: ChatAttachmentErrorCode;

  constructor(code: ChatAttachmentErrorCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

type ChatAttachmentReadErrorCode = "not_found" | "too_large" | "unreadable" | "invalid_selection";

/** An attached file can't be used as asked. */
export class ChatAttachmentReadError extends Error {
  override readonly name = "ChatAttachmentReadError";
  readonly code: ChatAttachmentReadErrorCode;

  constructor(code: ChatAttachmentReadErrorCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

/**
 * Callers use this one answer for an unknown attachment, one of another chat and one of the wrong
 * kind, so the page can't tell these apart.
 */
export const attachmentNotFound = (cause?: unknown): ChatAttachmentReadError =>
  new ChatAttachmentReadError("not_found", "No such attachment in this chat", { cause });

/** An attached file isn't on this device, and can't be brought. */
export class ChatAttachmentNotAvailableError extends Error {
  override readonly name = "ChatAttachmentNotAvailableError";
  readonly reason: ChatAttachmentNotAvailableReason;

  constructor(reason: ChatAttachmentNotAvailableReason, options?: ErrorOptions) {
    // The reason stands in the text as well as in the field, so a log line shows it: "missing"
    // ends the message with ": missing".
    super(`The attachment is not available on this device: ${reason}`, options);
    this.reason = reason;
  }
}

/** There is no copy that the agent could listen to. */
export class ChatAttachmentListeningError extends Error {
  override readonly name = "ChatAttachmentListeningError";
  readonly reason: ChatAttachmentListeningFailureReason;

  constructor(reason: ChatAttachmentListeningFailureReason, message: string, options?: ErrorOptions) {
    super(message, options);
    this.reason = reason;
  }
}

/** What the page is told. It learns nothing of other errors. */
export function chatAttachmentFailureOf(error: unknown): EdgeFailure | undefined {
  // Both classes bring their own code, so it passes unchanged. "too_large" and "unreadable" occur
  // in both, and only the message then tells attaching from reading.
  if (error instanceof ChatAttachmentError || error instanceof ChatAttachmentReadError) {
    return { code: error.code, message: error.message };
  }
  if (error instanceof ChatAttachmentsMissingError) {
    // The ids are copied, so the answer doesn't share its array with the error.
    return { code: "missing", message: error.message, attachmentIds: [...error.attachmentIds] };
  }
  if (error instanceof ChatAttachmentNotAvailableError) {
    return { code: "not_available", message: error.message, reason: error.reason };
  }
  if (error instanceof ChatAttachmentListeningError) {
    return { code: "listening_failed", message: error.message, reason: error.reason };
  }
  // With undefined the caller has to decide what to answer for an error of another class.
  return undefined;
}
