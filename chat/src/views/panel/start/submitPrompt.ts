import { shellStore } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { chatStore } from "../../../state/chatSlice.ts";
import { composerAttachmentsStore, selectComposerAttachments } from "../../../state/composerAttachmentsSlice.ts";
import { canSendComposerMessage } from "../../../state/composerDecisions.ts";
import { composerMessageAttachments } from "../../provider/messageAttachments.ts";
import type { SendMessage } from "../../provider/messageSender.ts";

export interface PromptSubmission {
  readonly prompt: string;
  readonly onPromptChange: (prompt: string | ((current: string) => string)) => void;
  readonly onSendPrompt: SendMessage;
  /** Shows the message at once, as a new chat takes a while. */
  readonly onOptimisticPrompt: (text: string, messageId: string) => void;
  readonly onRemoveOptimisticPrompt: (messageId: string) => void;
}

/** What was typed since stays below it. */
export const givenBack = (text: string) => (current: string) =>
  current.trim() === text.trim() ? current : [text, current].filter(Boolean).join("\n");

/** Until the message stands in the chat. The view may be gone and back by then, so it can't keep this. */
let isPreparing = false;

/** Sends the first message of a chat, which may not exist yet. The prompt comes back when that fails. */
export async function submitPrompt(
  given: string,
  { prompt, onPromptChange, onSendPrompt, onOptimisticPrompt, onRemoveOptimisticPrompt }: PromptSubmission,
  ensureProject: () => Promise<string>,
): Promise<boolean> {
  const text = given.trim();
  if (isPreparing || !canSendComposerMessage(text, currentChips())) return false;
  isPreparing = true;
  const messageId = `bootstrap-user-${crypto.randomUUID()}`;
  const isFromField = given === prompt;
  let isSent = false;
  function takeBack(): false {
    onRemoveOptimisticPrompt(messageId);
    if (isSent && isFromField) onPromptChange(givenBack(prompt));
    return false;
  }
  try {
    if (!(await prepareProject(ensureProject))) return false;
    const attachments = composerMessageAttachments(chatStore.getState().currentChatId);
    // Pressed twice, the files may be all that is left, and they are on their way.
    if (!attachments || !(text || attachments.data.length > 0)) return false;
    onOptimisticPrompt(text, messageId);
    // Who went on typing has begun the next message.
    if (isFromField) onPromptChange((current) => (current.startsWith(prompt) ? current.slice(prompt.length) : current));
    isSent = true;
    isPreparing = false;
    return (await onSendPrompt(text, { messageId, attachments })) || takeBack();
  } catch (error) {
    pageLogger.error("[EmptyComposerView] Failed to submit prompt:", error);
    return takeBack();
  } finally {
    if (!isSent) isPreparing = false;
  }
}

/**
 * The field is off meanwhile, and so loses the focus. Where no project came of it, the next keys would mean the studio: an
 * "r" would record.
 */
async function prepareProject(ensureProject: () => Promise<string>): Promise<string> {
  let projectId = "";
  try {
    projectId = await ensureProject();
    return projectId;
  } finally {
    if (!projectId) shellStore.getState().requestEmptyComposerFocus();
  }
}

const currentChips = () =>
  selectComposerAttachments(
    composerAttachmentsStore.getState().composerAttachmentsByChatId,
    chatStore.getState().currentChatId,
  );
