import { isObjectValue } from "../attachments/messageAttachments.ts";
import { isTurnEndingTool } from "../toolDefinitions.ts";

// A turn can end while the agent still reasons or its tool calls are still open: the user stopped it, the application
// closed, the stream broke. What would never finish in the stored messages is closed here.

export const CANCELLED_REQUEST_TEXT = "User cancelled request";
/** For a turn that nobody has stopped. */
export const INTERRUPTED_REQUEST_TEXT = "The studio ended before the agent was done";
export const CANCELLED_TOOL_ERROR_TEXT = "Cancelled";
export const SETTLED_TOOL_PART_STATES: readonly string[] = Object.freeze(["output-available", "output-error"]);

/** When to add the notice that the request was cancelled. */
type MessageRepairPolicy = "never" | "if-in-progress" | "always";

interface RepairedMessages<Message> {
  messages: Message[];
  hadInProgressTools: boolean;
}

/** Can run any number of times: each user message gets at most one notice. */
export function repairInterruptedChatMessages<Message>(
  messages: readonly Message[],
  chatId: string,
  policy: MessageRepairPolicy,
  noticeText = CANCELLED_REQUEST_TEXT,
): RepairedMessages<Message | CancelledRequestMessage> {
  const closed = closeInterruptedToolParts(messages);
  if (policy === "never" || (policy === "if-in-progress" && !closed.hadInProgressTools)) return closed;

  const id = cancelledRequestMessageId(closed.messages, chatId);
  const hasNotice = closed.messages.some(
    (message) => isObjectValue(message) && message.id === id && hasCancelledRequestFlag(message.metadata),
  );
  if (hasNotice) return closed;
  return {
    ...closed,
    messages: [...closed.messages, cancelledRequestMessage(id, closed.hadInProgressTools, noticeText)],
  };
}

export function closeInterruptedToolParts<Message>(messages: readonly Message[]): RepairedMessages<Message> {
  let hadInProgressTools = false;
  const closePart = (part: unknown): unknown => {
    if (!isObjectValue(part)) return part;
    const { type, state } = part;
    if (type === "reasoning") return state === "done" ? part : { ...part, state: "done" };
    if (!isOpenToolPart(part, textOf(type), textOf(state))) return part;
    hadInProgressTools = true;
    return { ...part, state: "output-error", errorText: CANCELLED_TOOL_ERROR_TEXT };
  };
  const closed = messages.map((message) =>
    isObjectValue(message) && message.role === "assistant" && Array.isArray(message.parts)
      ? { ...message, parts: message.parts.map(closePart) }
      : message,
  );
  return { messages: closed, hadInProgressTools };
}

interface CancelledRequestMessage {
  id: string;
  role: "assistant";
  parts: [{ type: "text"; text: string; state: "done" }];
  metadata: { cancelledRequest: true; hadInProgressTools: boolean };
}

export function cancelledRequestMessage(
  id: string,
  hadInProgressTools: boolean,
  text = CANCELLED_REQUEST_TEXT,
): CancelledRequestMessage {
  return {
    id,
    role: "assistant",
    parts: [{ type: "text", text, state: "done" }],
    metadata: { cancelledRequest: true, hadInProgressTools },
  };
}

/** Named for the last user message, so that a second repair finds the notice of the first. */
export function cancelledRequestMessageId(messages: readonly unknown[], chatId?: string): string {
  const userMessages = messages.filter(isObjectValue).filter(({ role }) => role === "user");
  const lastId = textOf(userMessages.at(-1)?.id);
  return lastId ? `cancel-${lastId}` : `cancel-${chatId || "unknown"}-u${userMessages.length}`;
}

export function hasCancelledRequestFlag(metadata: unknown): boolean {
  return isObjectValue(metadata) && Boolean(metadata.cancelledRequest);
}

/** Empty when the part names no tool. */
export function toolNameOfPart(type: string, part: Record<string, unknown>): string {
  return type.startsWith("tool-") ? type.slice("tool-".length) : textOf(part.toolName);
}

function isOpenToolPart(part: Record<string, unknown>, type: string, state: string): boolean {
  const isToolPart = type === "dynamic-tool" || type.startsWith("tool-");
  return (
    isToolPart &&
    state !== "" &&
    !SETTLED_TOOL_PART_STATES.includes(state) &&
    !isTurnEndingTool(toolNameOfPart(type, part))
  );
}

function textOf(value: unknown): string {
  return typeof value === "string" ? value : "";
}
