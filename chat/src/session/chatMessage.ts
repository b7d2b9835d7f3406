import { type AgentTask, isRealUserMessage } from "@corvane/agent-contracts";
import type { UIMessage } from "ai";

export interface ChatMessageMetadata {
  /** Shown for the moment: never sent and never stored. */
  readonly isEphemeralError?: boolean;
  readonly errorCode?: string;
  readonly isHistorical?: boolean;
  readonly isOptimisticBootstrap?: boolean;
  /** The user wrote it while the agent was at work. */
  readonly isSteerGuidance?: boolean;
  /** Stands for older messages that were condensed. */
  readonly isCompactionSummary?: boolean;
}

/** A message as the whole chat has it: shown, sent and stored. */
export type ChatMessage = UIMessage<ChatMessageMetadata>;
export type ChatMessagePart = ChatMessage["parts"][number];

/** A tool's call with all that may be known of it, whatever its state. */
export interface ChatToolPart {
  readonly type: string;
  readonly toolCallId: string;
  readonly toolName?: string;
  readonly state?: string;
  readonly input?: unknown;
  readonly output?: unknown;
  readonly errorText?: string;
  readonly title?: string;
  readonly providerExecuted?: boolean;
  readonly callProviderMetadata?: object;
}

export const isToolPartType = (type: unknown): boolean =>
  type === "dynamic-tool" || (typeof type === "string" && type.startsWith("tool-"));

export const isChatToolPart = (part: unknown): part is ChatToolPart =>
  isToolPartType((part as ChatToolPart | null)?.type);

export const withoutEphemeralErrors = <Message extends Pick<ChatMessage, "metadata">>(
  messages: readonly Message[],
): Message[] => messages.filter(({ metadata }) => metadata?.isEphemeralError !== true);

/** What to send when the assistant is to go on with its reply; null when the user's turn begins. */
export function continuationMessages(value: unknown): ChatMessage[] | null {
  if (!Array.isArray(value)) return null;
  const messages = withoutEphemeralErrors(value as ChatMessage[]);
  return messages.at(-1)?.role === "assistant" ? messages : null;
}

export const hasEphemeralErrorOfSameChat = (shown: readonly ChatMessage[], loaded: readonly ChatMessage[]): boolean =>
  shown.length > 0 &&
  shown[0]?.id === loaded[0]?.id &&
  shown.some(({ metadata }) => metadata?.isEphemeralError === true);

/** The message that began the latest turn. */
export const latestUserMessageId = (messages: readonly ChatMessage[]): string | undefined =>
  messages.findLast((message) => isRealUserMessage(message) && typeof message.id === "string" && message.id !== "")?.id;

/** The latest answer of the model. A reply holds them all, each begun with the results of the one before. */
export const lastStepParts = ({ parts }: Pick<ChatMessage, "parts">): ChatMessagePart[] =>
  parts.slice(parts.findLastIndex(({ type }) => type === "step-start") + 1);

export const textMessageParts = (text: string, parts: readonly ChatMessagePart[] = []): ChatMessagePart[] => [
  ...(text ? [{ type: "text" as const, text }] : []),
  ...parts,
];

/** Undefined when no task was being worked on. */
export const pauseInProgressTasks = (tasks: readonly AgentTask[]): AgentTask[] | undefined =>
  tasks.some(({ status }) => status === "in_progress")
    ? tasks.map((task) => (task.status === "in_progress" ? { content: task.content, status: "paused" } : task))
    : undefined;
