/*
 * Moves the files of a waiting follow-up between its chat, the composer and removal. Each way out
 * of the queue first works out which attachment ids no message of the chat uses, since the others
 * must stay where they are. Binding comes before a follow-up is sent; when it fails, the text and
 * files go back to the composer and the files that stood in the way are marked there. Draft text
 * and draft files live in two stores, so a return writes to both.
 */
import { type ChatAttachmentData, chatAttachmentsOfMessage } from "@corvane/agent-contracts";
import type { ChatMessage } from "../../session/chatMessage.ts";
import {
  discardDraftAttachment,
  requestChatAttachmentBinding,
  returnAttachmentsToComposer,
} from "../../state/chatAttachmentsClient.ts";
import { chatStore } from "../../state/chatSlice.ts";
import { type ComposerTarget, composerAttachmentsStore } from "../../state/composerAttachmentsSlice.ts";
import type { QueuedFollowUp } from "../../state/queuedFollowUp.ts";

// A follow-up's files stay tied to its chat while a message uses them. The others go back to the composer with it, or go
// when it is dropped.

export function restoreUnsentAttachments(
  target: ComposerTarget,
  attachments: readonly ChatAttachmentData[],
  messages: readonly ChatMessage[],
): void {
  // Not awaited: the files appear in the composer at once. All of them are restored there, also
  // those that a message uses, while the request names the unused ones only.
  void returnAttachmentsToComposer(target.projectId, target.chatId, unusedIds(attachments, messages));
  composerAttachmentsStore.getState().restoreAttachments(target, attachments);
}

export async function discardUnsentFollowUpAttachments(
  chatId: string,
  { projectId, attachments }: QueuedFollowUp,
  messages: readonly ChatMessage[],
): Promise<void> {
  const unused = unusedIds(attachments, messages);
  // Awaited, so that no file is discarded before its return has settled. If the return rejects,
  // nothing is discarded.
  await returnAttachmentsToComposer(projectId, chatId, unused);
  for (const attachmentId of unused) discardDraftAttachment(projectId, attachmentId);
}

/** Below what the user has written there meanwhile. */
export function returnFollowUpToComposer(
  chatId: string,
  { projectId, text, attachments }: QueuedFollowUp,
  failedAttachmentIds: readonly string[],
  messages: readonly ChatMessage[],
): void {
  appendToComposerDraft(chatId, text);
  restoreUnsentAttachments({ projectId, chatId }, attachments, messages);
  // Comes after the restore, as it marks files that have to be in the composer's list by then.
  composerAttachmentsStore.getState().markAttachmentsFailed(chatId, failedAttachmentIds, "not_bound");
}

export function appendToComposerDraft(chatId: string, text: string): void {
  const added = text.trim();
  if (!added) return;
  const { composerDraftsByChatId, setComposerDraft } = chatStore.getState();
  const draft = composerDraftsByChatId.get(chatId)?.trimEnd();
  // The draft "Add bass " and the text " and drums" give "Add bass", an empty line and "and
  // drums". A blank draft is replaced, so no empty lines lead the text.
  setComposerDraft(chatId, draft ? `${draft}\n\n${added}` : added);
}

/** False when they can't go. The follow-up is then back in the composer, unless another has taken its place. */
export async function bindFollowUpAttachments(
  chatId: string,
  followUp: QueuedFollowUp,
  messages: readonly ChatMessage[],
  { queued }: { readonly queued: boolean },
): Promise<boolean> {
  const ids = followUp.attachments.map(({ attachmentId }) => attachmentId);
  const binding = await requestChatAttachmentBinding(followUp.projectId, chatId, ids);
  if (binding.ok) return true;
  // While it is queued, it must first be removed under its own id, or the text would be both in
  // the queue and in the composer. One already taken from the queue goes back without that check.
  if (!queued || chatStore.getState().updateQueuedFollowUpIfId(chatId, followUp.id, null)) {
    returnFollowUpToComposer(chatId, followUp, binding.attachmentIds, messages);
  }
  return false;
}

function unusedIds(attachments: readonly ChatAttachmentData[], messages: readonly ChatMessage[]): string[] {
  const used = new Set(messages.flatMap(chatAttachmentsOfMessage).map(({ attachmentId }) => attachmentId));
  return attachments.map(({ attachmentId }) => attachmentId).filter((id) => !used.has(id));
}
