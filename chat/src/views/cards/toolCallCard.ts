import type { AgentMutationTurn } from "@corvane/agent";
import type { ToolName } from "@corvane/agent-contracts";
import type { ComponentType, ReactNode } from "react";
import type { ChatContextValue } from "../provider/chatContext.ts";

export const TOOL_CALL_STATES = ["input-streaming", "input-available", "output-available", "output-error"] as const;
export type ToolCallState = (typeof TOOL_CALL_STATES)[number];

/** What a card gets of a tool's call. */
export interface ToolCallView {
  /** The call's position in the message when it has no id. */
  readonly callId: string;
  readonly state?: ToolCallState;
  readonly input?: unknown;
  /** An envelope when the state is "output-available", though an old chat may hold anything. */
  readonly output?: unknown;
  readonly errorText?: string;
}

/** What a call read, for the line that sums up folded calls. */
export interface ActivityEntities {
  readonly trackKeys?: readonly (string | undefined)[];
  readonly clipKeys?: readonly (string | undefined)[];
  readonly projectTrackCount?: number;
  readonly projectClipCount?: number;
}

/** What the cards of one message share. */
export interface TranscriptContext
  extends Pick<
    ChatContextValue,
    | "isAssistantBusy"
    | "onSendMessage"
    | "destructiveConfirmationsByToolCallId"
    | "approveDestructiveOperation"
    | "rejectDestructiveOperation"
    | "pendingQuestion"
    | "answerQuestion"
    | "skipQuestion"
    | "submitQuestionAnswers"
    | "cancelQuestion"
  > {
  readonly messageId: string;
  readonly hasUserRepliedAfter: boolean;
  readonly expandedReasoning: Readonly<Record<string, boolean>>;
  setReasoningExpanded(key: string, isExpanded: boolean): void;
  /** By tool call id. */
  readonly usedSuggestions: Readonly<Record<string, boolean>>;
  setUsedSuggestions(toolCallId: string, isUsed: boolean): void;
  /** What this message's agent changed in the project. */
  readonly mutationTurn?: AgentMutationTurn;
}

export interface ToolCardProps {
  readonly tool: ToolName;
  readonly part: ToolCallView;
  readonly transcript: TranscriptContext;
}

export type VisibilityContext = Pick<TranscriptContext, "usedSuggestions" | "hasUserRepliedAfter">;

/** What a tool adds to the card that its definition declares. */
export interface ToolCallCardEntry {
  readonly tool: ToolName;
  /** Of a tool whose card kind is "custom". */
  readonly Card?: ComponentType<ToolCardProps>;
  /** One line about the result of an inspect tool. */
  readonly summarize?: (data: Readonly<Record<string, unknown>>) => string;
  /** Null when the result can't be shown, undefined when the line is enough. */
  readonly details?: (data: unknown) => ReactNode | null | undefined;
  readonly entities?: (data: Readonly<Record<string, unknown>>) => ActivityEntities;
  readonly visible?: (call: ToolCallView, context: VisibilityContext) => boolean;
}
