/*
 * Reaches the desktop's attachment service through a typed client and turns its failures into
 * answers that callers can branch on. Binding and listening report what went wrong in their
 * result, while releasing, returning and discarding only log it. Each of these first asks for the
 * client and has a plain way out when the page has no desktop bridge.
 */
import {
  type ChatAttachmentListeningCopy,
  type ChatAttachmentListeningOptions,
  type ChatAttachmentTarget,
  chatAttachmentListeningFailed,
  chatAttachmentMissing,
  chatAttachmentNotAvailable,
  chatAttachmentNotFound,
  chatAttachmentsEdge,
  createEdgeClient,
  type EdgeClient,
  matchEdgeFailure,
} from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";
import { pageLogger } from "@corvane/page/log";

export type ChatAttachmentsClient = EdgeClient<typeof chatAttachmentsEdge>;

/**
 * The bridge is looked up inside the callback, which throws when there is none.
 * getChatAttachmentsClient checks for it beforehand.
 */
const client: ChatAttachmentsClient = createEdgeClient(chatAttachmentsEdge, () => {
  const invoke = desktopBridge()?.chatAttachments?.invoke;
  if (!invoke) throw new Error("Desktop chat attachments are not available");
  return invoke;
});

/** Null in a page that isn't the desktop's. */
export const getChatAttachmentsClient = (): ChatAttachmentsClient | null =>
  typeof desktopBridge()?.chatAttachments?.invoke === "function" ? client : null;

/** Ties files to the message that is about to be sent. Otherwise answers which of them can't go. */
export async function requestChatAttachmentBinding(
  projectId: string,
  chatId: string,
  attachmentIds: readonly string[],
): Promise<{ readonly ok: true } | { readonly ok: false; readonly attachmentIds: readonly string[] }> {
  // Nothing to bind counts as success, even without a desktop bridge.
  if (attachmentIds.length === 0) return { ok: true };
  const attachments = getChatAttachmentsClient();
  if (!attachments) return { ok: false, attachmentIds };
  try {
    await attachments.bind(projectId, chatId, [...attachmentIds]);
    return { ok: true };
  } catch (error) {
    pageLogger.error("[ChatAttachments] Failed to bind attachments to a message:", error);
    // If the failure names "b" out of "a", "b" and "c", only "b" is answered. Any other error, or
    // one that names none, answers all three, so a refusal never comes with an empty list.
    const missing = matchEdgeFailure(chatAttachmentMissing, error)?.attachmentIds ?? [];
    return { ok: false, attachmentIds: missing.length > 0 ? missing : attachmentIds };
  }
}

type AttachmentListening =
  | { readonly ok: true; readonly listening: ChatAttachmentListeningCopy }
  | { readonly ok: false; readonly reason: string };

/** A copy that the agent can listen to. */
export async function prepareAttachmentListening(
  target: ChatAttachmentTarget,
  options: ChatAttachmentListeningOptions = {},
): Promise<AttachmentListening> {
  const attachments = getChatAttachmentsClient();
  if (!attachments) return { ok: false, reason: "unavailable" };
  try {
    // The `await` has to stand inside the `try`: a promise returned without it would reject past
    // the `catch`.
    return { ok: true, listening: await attachments.prepareListening(target, options) };
  } catch (error) {
    // Failures that bring their own reason are passed on without a log entry, as is a missing
    // attachment. Only an unexpected error is logged, and becomes "unavailable".
    const told =
      matchEdgeFailure(chatAttachmentListeningFailed, error) ?? matchEdgeFailure(chatAttachmentNotAvailable, error);
    if (told) return { ok: false, reason: told.reason };
    if (matchEdgeFailure(chatAttachmentNotFound, error)) return { ok: false, reason: "not_found" };
    pageLogger.error("[ChatAttachments] Failed to prepare an attachment for listening:", error);
    return { ok: false, reason: "unavailable" };
  }
}

/** For a chat that was deleted. */
export const releaseChatAttachmentHolds = (projectId: string, chatId: string): Promise<void> =>
  logged("release the attachments of a deleted chat", (attachments) => attachments.releaseChat(projectId, chatId));

/** For a message that wasn't sent. */
export async function returnAttachmentsToComposer(
  projectId: string,
  chatId: string,
  attachmentIds: readonly string[],
): Promise<void> {
  if (attachmentIds.length === 0) return;
  await logged("return attachments to the composer", (attachments) =>
    attachments.unbind(projectId, chatId, [...attachmentIds]),
  );
}

/** Nothing waits for it. */
export function discardDraftAttachment(projectId: string, attachmentId: string): void {
  void logged("discard a draft attachment", (attachments) => attachments.discard(projectId, attachmentId));
}

/**
 * Errors of `run` end in the log, so callers may leave the promise unawaited. `task` completes the
 * sentence "Failed to …".
 */
async function logged(task: string, run: (attachments: ChatAttachmentsClient) => Promise<void>): Promise<void> {
  const attachments = getChatAttachmentsClient();
  if (!attachments) return;
  try {
    await run(attachments);
  } catch (error) {
    pageLogger.error(`[ChatAttachments] Failed to ${task}:`, error);
  }
}
