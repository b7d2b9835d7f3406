import { type AgentTask, getToolDefinition, isRealUserMessage, toolNameOfPart } from "@corvane/agent-contracts";
import { isRecord, pickDefined } from "@corvane/sound-catalog";
import type { UIMessage } from "ai";

interface PointedAtClip {
  readonly clipId?: string;
  readonly trackName?: string;
  readonly clipName?: string;
  /** The track was chosen, and its clip opened with it. */
  readonly isOnlyShown?: boolean;
}

/** What the user had selected, and where the playhead stood, when they wrote something. */
export interface PointedAt {
  /** How it begins, to tell it from what else the message says. */
  readonly said: string;
  /** The ids say which are meant, also when another track has their name by now. */
  readonly trackId?: string;
  readonly trackName?: string;
  /** Selected together with it. */
  readonly otherTracks?: readonly { readonly trackId: string; readonly trackName?: string }[];
  readonly clips?: readonly PointedAtClip[];
  /** Lines of the clip's text. */
  readonly notes?: readonly string[];
  readonly moreNotes?: number;
  /** The place in that track that they clicked, unless the song has gone elsewhere since. */
  readonly clickedBeat?: number;
  /** While the song plays, where it was as they began to write. */
  readonly playheadBeat: number;
  readonly isPlaying?: boolean;
  /** Goes round, or will when they press Play. */
  readonly loop?: { readonly startBeat: number; readonly endBeat: number };
}

interface ChatMessageMetadata {
  /** Shown for the moment: never sent and never stored. */
  readonly isEphemeralError?: boolean;
  readonly errorCode?: string;
  /** The error has ended a turn, which may be tried again. */
  readonly endsTurn?: boolean;
  /** Why the turn has failed whose last message it is. */
  readonly failure?: { readonly text: string; readonly code?: string };
  readonly isHistorical?: boolean;
  readonly isOptimisticBootstrap?: boolean;
  /** The user wrote it while the agent was at work. */
  readonly isSteerGuidance?: boolean;
  /** "This" and "here" mean what was chosen then, whenever the agent comes to it. One for each text that it was joined of. */
  readonly pointedAt?: readonly PointedAt[];
  /** Stands for older messages that were condensed. */
  readonly isCompactionSummary?: boolean;
  /** How much the messages before this reply came to for the model, where they were condensed for it. */
  readonly condensedTokens?: number;
  /** Which model has written the reply, and with what effort. */
  readonly agentModel?: string;
  readonly agentEffort?: string;
  /** Says that the user has stopped the turn. */
  readonly cancelledRequest?: boolean;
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

/** Whether it is a call that has changed the project. */
export const isProjectEdit = (part: unknown): boolean =>
  isChatToolPart(part) &&
  getToolDefinition(toolNameOfPart(part.type, { ...part }))?.writes === "project" &&
  isRecord(part.output) &&
  part.output.status === "success";

export const withoutEphemeralErrors = <Message extends Pick<ChatMessage, "metadata">>(
  messages: readonly Message[],
): Message[] => messages.filter(({ metadata }) => metadata?.isEphemeralError !== true);

/** What is stored of a chat. The reason why its last turn has failed stays with the last message. */
export function messagesToStore(messages: readonly ChatMessage[]): ChatMessage[] {
  const kept = withoutEphemeralErrors(messages);
  const last = kept.at(-1);
  const error = messages.findLast(({ metadata }) => metadata?.endsTurn);
  if (!last || (!error && !last.metadata?.failure)) return kept;
  const { failure: _, ...metadata } = last.metadata ?? {};
  if (!error) return kept.with(-1, { ...last, metadata });
  const [part] = error.parts;
  const text = part?.type === "text" ? part.text : "";
  const failure = { text, ...pickDefined({ code: error.metadata?.errorCode }) };
  return kept.with(-1, { ...last, metadata: { ...metadata, failure } });
}

/** Stored messages, with the reason why the last turn has failed. */
export function withStoredFailure(messages: readonly ChatMessage[]): readonly ChatMessage[] {
  const failure = messages.at(-1)?.metadata?.failure;
  return failure ? [...messages, ephemeralError(failure.text, { errorCode: failure.code, endsTurn: true })] : messages;
}

/** The error code of a chat whose stored messages aren't there: they can be asked for once more. */
export const CHAT_NOT_LOADED = "CHAT_NOT_LOADED";

/** Tells the user what went wrong. The next request takes it away. */
export function ephemeralError(
  text: string,
  { errorCode, endsTurn }: { readonly errorCode?: string | undefined; readonly endsTurn?: boolean } = {},
): ChatMessage {
  const suffix = Math.random().toString(36).slice(2, 8).padEnd(6, "0");
  return {
    id: `ephemeral-error-${Date.now()}-${suffix}`,
    role: "assistant",
    parts: [{ type: "text", text }],
    metadata: { isEphemeralError: true, ...(errorCode && { errorCode }), ...(endsTurn && { endsTurn }) },
  };
}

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
