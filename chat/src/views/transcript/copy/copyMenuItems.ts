/*
 * Decides which copy entries the chat's menu offers. `chatCopyMenuItemsForMessage` reduces a
 * message to its role and text, and `buildChatCopyMenuItems` makes the entries from these and the
 * selection, with the selection first. Each entry carries the text to copy.
 */
import { isCompactionSummaryMessage } from "@corvane/agent-contracts";
import type { ChatMessage } from "../../../session/chatMessage.ts";
import { joinedMessageText } from "../text/messageText.ts";

export interface ChatCopyMenuItem {
  readonly id: string;
  readonly label: string;
  /** What is copied. */
  readonly text: string;
  /** Whose shortcut does the same. */
  readonly command?: "edit.copy";
}

interface CopySelection {
  readonly selectedText: string;
  readonly selectionInMessageList: boolean;
}

export function buildChatCopyMenuItems({
  selectedText,
  selectionInMessageList,
  messageRole,
  messageText,
}: CopySelection & {
  readonly messageRole?: "assistant" | "user";
  readonly messageText: string;
}): ChatCopyMenuItem[] {
  const items: ChatCopyMenuItem[] = [];
  // Text selected outside the message list gets no entry.
  if (selectionInMessageList && selectedText) {
    items.push({ id: "chat-copy-selection", label: "Copy selection", text: selectedText, command: "edit.copy" });
  }
  // A message of white space alone can't be copied whole; otherwise its text is kept untrimmed.
  if (!messageText.trim()) return items;
  // A selection takes the place of the whole assistant message, but stands beside a user's prompt:
  // one entry in the first case, two in the second.
  if (messageRole === "assistant" && items.length === 0) {
    items.push({ id: "chat-copy-message", label: "Copy message", text: messageText });
  }
  if (messageRole === "user") items.push({ id: "chat-copy-prompt", label: "Copy prompt", text: messageText });
  return items;
}

export function chatCopyMenuItemsForMessage({
  message,
  ...selection
}: CopySelection & { readonly message?: ChatMessage | null }): ChatCopyMenuItem[] {
  // A compaction summary gets no role and so no entry of its own, though a selection can still be
  // copied.
  const role = message && !isCompactionSummaryMessage(message) ? message.role : undefined;
  return buildChatCopyMenuItems({
    ...selection,
    messageRole: role === "assistant" || role === "user" ? role : undefined,
    messageText: message ? joinedMessageText(message) : "",
  });
}
