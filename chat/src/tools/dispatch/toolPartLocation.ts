/*
 * Finds the message part that belongs to a tool call, either by searching the conversation or by
 * starting from an earlier find. Both ways return a fresh location, whose part shows the state the
 * call has in the list that was passed.
 */
import { type ChatMessage, type ChatToolPart, isChatToolPart } from "../../session/chatMessage.ts";

/** Where in a conversation a tool call stands. */
export interface ToolPartLocation {
  readonly messageIndex: number;
  readonly messageId: string;
  readonly partIndex: number;
  readonly part: ChatToolPart;
}

export function locateToolPart(messages: readonly ChatMessage[], toolCallId: string): ToolPartLocation | null {
  // The first match wins, and messages that aren't the assistant's are passed over.
  for (const [messageIndex, message] of messages.entries()) {
    const partIndex = message.role === "assistant" ? indexOfToolPart(message, toolCallId) : -1;
    if (partIndex !== -1) return locationAt(message, messageIndex, partIndex);
  }
  return null;
}

/** The list may have been changed or replaced since the call was found: its message's id holds longer than its place. */
export function relocateToolPart(
  messages: readonly ChatMessage[],
  toolCallId: string,
  { messageId }: ToolPartLocation,
): ToolPartLocation | null {
  const messageIndex = messages.findIndex(({ id }) => id === messageId);
  const message = messages[messageIndex];
  // The message is gone, so its call may now stand in another one: search them all.
  if (!message) return locateToolPart(messages, toolCallId);
  const partIndex = indexOfToolPart(message, toolCallId);
  // If the message is still there without the call, the answer is null, and other messages aren't
  // searched. With a message put in front, a call found at index 0 comes back at index 1.
  return partIndex === -1 ? null : locationAt(message, messageIndex, partIndex);
}

const indexOfToolPart = ({ parts }: ChatMessage, toolCallId: string): number =>
  parts.findIndex((part) => isChatToolPart(part) && part.toolCallId === toolCallId);

const locationAt = (message: ChatMessage, messageIndex: number, partIndex: number): ToolPartLocation => ({
  messageIndex,
  messageId: message.id,
  partIndex,
  part: message.parts[partIndex] as ChatToolPart,
});
