import { chatAttachmentPartAgentText } from "../attachments/agentText.ts";
import {
  CHAT_ATTACHMENT_PART_TYPE,
  chatAttachmentsOfMessage,
  isObjectValue,
  partsOfMessage,
} from "../attachments/messageAttachments.ts";

// The text of stored chat messages: what names a chat, and how much of the model's context a message takes.

export const CHARS_PER_TOKEN = 4;

const MAX_TOOL_ERROR_CHARS = 200;

export interface MessageTokenOptions {
  /** Counts reasoning that is still being received. */
  includeStreamingReasoning?: boolean;
  maxReasoningChars?: number;
  /** Cuts the inputs and outputs of tools, and puts each tool call on one line. */
  maxToolFieldChars?: number;
}

/** Whether the message stands for older history that was condensed. */
export function isCompactionSummaryMessage(message: unknown): boolean {
  return isObjectValue(message) && isObjectValue(message.metadata) && message.metadata.isCompactionSummary === true;
}

/** The messages that a summary stands for, by their ids. */
export function condensedMessageIds(message: unknown): readonly string[] {
  const metadata = isObjectValue(message) && message.metadata;
  return isObjectValue(metadata) && Array.isArray(metadata.condensedMessageIds) ? metadata.condensedMessageIds : [];
}

/** The first thing that the user wrote, or the name of the file when there were only attachments. */
export function firstUserMessageText(messages: readonly unknown[]): string {
  for (const message of messages) {
    if (!isObjectValue(message) || message.role !== "user") continue;
    const text = partsOfMessage(message)
      .map((part) => (isObjectValue(part) && part.type === "text" && typeof part.text === "string" ? part.text : ""))
      .join(" ")
      .replace(/\s+/g, " ")
      .trim();
    const answer = text || chatAttachmentsOfMessage(message)[0]?.fileName;
    if (answer) return answer;
  }
  return "";
}

/** An estimate, cheap enough to run over a whole conversation. */
export function estimateMessageTokens(message: unknown, options: MessageTokenOptions = {}): number {
  if (!isObjectValue(message)) return 0;
  const { content } = message;
  const parts = partsOfMessage(message);
  if (parts.length > 0) return tokensOfParts(parts, options);
  if (Array.isArray(content)) return tokensOfParts(content, options);
  return typeof content === "string" ? estimateTokens(content) : 0;
}

export function estimateTokens(text: string | null | undefined): number {
  return text ? Math.ceil(text.length / CHARS_PER_TOKEN) : 0;
}

export function messagePartToTextLines(part: unknown, options: MessageTokenOptions = {}): string[] {
  if (!isObjectValue(part)) return [];
  const { type, text } = part;
  if (type === CHAT_ATTACHMENT_PART_TYPE) return nonEmpty(chatAttachmentPartAgentText(part));
  if (type === "text" && typeof text === "string") return nonEmpty(text.trim());
  if (type === "reasoning" && typeof text === "string") {
    if (!shouldIncludeReasoning(part, options)) return [];
    return nonEmpty(truncateWithEllipsis(text.trim(), options.maxReasoningChars));
  }
  const toolName = toolNameToShow(part);
  if (toolName === undefined) return serializedFields(part);
  return options.maxToolFieldChars === undefined
    ? [toolName, ...serializedFields(part)]
    : [boundedToolLine(toolName, part, options.maxToolFieldChars)];
}

export function shouldIncludeReasoning(
  part: Record<string, unknown>,
  { includeStreamingReasoning }: MessageTokenOptions,
): boolean {
  return part.state !== "streaming" || includeStreamingReasoning === true;
}

export function truncateWithEllipsis(text: string, maximum = Number.POSITIVE_INFINITY): string {
  return text.length > maximum ? `${text.slice(0, maximum)}…` : text;
}

/** JSON text, or the plainest text there is of a value that JSON can't hold. */
export function safeStringify(value: unknown): string {
  try {
    return JSON.stringify(value) ?? "";
  } catch {
    try {
      return String(value);
    } catch {
      return "";
    }
  }
}

function tokensOfParts(parts: readonly unknown[], options: MessageTokenOptions): number {
  return parts
    .flatMap((part) => messagePartToTextLines(part, options))
    .reduce((sum, line) => sum + estimateTokens(line), 0);
}

function toolNameToShow({ type, toolName, name }: Record<string, unknown>): string | undefined {
  const typeName = typeof type === "string" && type.startsWith("tool-") ? type.slice("tool-".length) : undefined;
  const names = [toolName, name].filter((value) => typeof value === "string");
  if (type !== "dynamic-tool" && typeName === undefined && names.length === 0) return undefined;
  return names.find((value) => value !== "") ?? typeName ?? "tool";
}

function boundedToolLine(toolName: string, part: Record<string, unknown>, maximum: number): string {
  const pieces = [`Tool(${toolName})`];
  for (const field of ["input", "output"]) {
    if (Object.hasOwn(part, field))
      pieces.push(`${field}=${truncateWithEllipsis(safeStringify(part[field]), maximum)}`);
  }
  if (typeof part.errorText === "string") {
    pieces.push(`error=${truncateWithEllipsis(part.errorText, MAX_TOOL_ERROR_CHARS)}`);
  }
  return pieces.join(" ");
}

function serializedFields(part: Record<string, unknown>): string[] {
  return ["input", "output", "args"]
    .filter((field) => Object.hasOwn(part, field))
    .map((field) => safeStringify(part[field]));
}

function nonEmpty(text: string | undefined): string[] {
  return text ? [text] : [];
}
