import { type ChatAttachmentData, chatAttachmentPart } from "@corvane/agent-contracts";
import type { ChatMessage, ChatMessagePart } from "../../session/chatMessage.ts";
import { requestChatAttachmentBinding } from "../../state/chatAttachmentsClient.ts";
import { chatStore } from "../../state/chatSlice.ts";
import { type ComposerTarget, composerAttachmentsStore } from "../../state/composerAttachmentsSlice.ts";
import { composerAttachmentsState, readyAttachmentData } from "../../state/composerDecisions.ts";
import { restoreUnsentAttachments } from "./followUpAttachments.ts";

/** The files that go with one message. */
export interface OutgoingAttachments {
  readonly data: readonly ChatAttachmentData[];
  readonly parts: readonly ChatMessagePart[];
  /** Ties them to the chat. False when one of them can't go. */
  bind(target: ComposerTarget): Promise<boolean>;
  /** They leave the composer. */
  commit(): void;
  /** They come back to it, but for those that a message uses. */
  restore(target: ComposerTarget, messages: readonly ChatMessage[]): void;
}

/** For files that are tied to the chat already. */
export const createMessageAttachments = (
  parts: readonly ChatMessagePart[],
  data: readonly ChatAttachmentData[] = [],
): OutgoingAttachments => ({ data, parts, bind: async () => true, commit: () => {}, restore: () => {} });

export const EMPTY_MESSAGE_ATTACHMENTS: OutgoingAttachments = Object.freeze(createMessageAttachments([]));

export const attachmentIdsOf = (attachments: readonly Pick<ChatAttachmentData, "attachmentId">[]): string[] =>
  attachments.map(({ attachmentId }) => attachmentId);

export const attachmentParts = (attachments: readonly ChatAttachmentData[]): ChatMessagePart[] =>
  attachments.map(chatAttachmentPart);

/** What the chat's composer holds, and isn't on its way already. Null when it can't be sent as it is. */
export function composerMessageAttachments(chatId: string | null): OutgoingAttachments | null {
  const composer = composerAttachmentsStore.getState();
  const chips = (chatId && composer.composerAttachmentsByChatId.get(chatId)) || [];
  if (composerAttachmentsState(chips) === "blocked") return null;
  const sending = [...chatStore.getState().sendingByMessageId.values()].flatMap(({ attachments }) => attachments);
  const sendingIds = attachmentIdsOf(sending);
  const data = readyAttachmentData(chips).filter(({ attachmentId }) => !sendingIds.includes(attachmentId));
  if (!chatId || data.length === 0) return EMPTY_MESSAGE_ATTACHMENTS;
  const ids = attachmentIdsOf(data);
  return {
    data,
    parts: attachmentParts(data),
    async bind(target) {
      const binding = await requestChatAttachmentBinding(target.projectId, target.chatId, ids);
      if (!binding.ok) composer.markAttachmentsFailed(chatId, binding.attachmentIds, "not_bound");
      return binding.ok;
    },
    commit: () => composer.removeSentAttachments(chatId, ids),
    restore: (target, messages) => restoreUnsentAttachments(target, data, messages),
  };
}
