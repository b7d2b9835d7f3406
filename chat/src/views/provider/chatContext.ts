/*
 * Defines the contract between the chat's provider and the views below it, and the hooks that read
 * it. The value joins the session's snapshot with actions on messages, follow-ups, chats and
 * confirmations, so a view needs no other access to the session. The context starts as null, which
 * is how the hooks notice that there is no provider.
 */
import type { AgentMutationTurn } from "@corvane/agent";
import type { ProjectChat } from "@corvane/page/project/catalog";
import { createContext, useContext } from "react";
import type { ChatMessage } from "../../session/chatMessage.ts";
import type { ChatSessionSnapshot } from "../../session/chatSessionSnapshot.ts";
import type { ChatPatch } from "../../state/chatCommands.ts";
import type { QueuedFollowUp } from "../../state/queuedFollowUp.ts";
import type { ChatSessionBinding } from "../../state/useAgentChatSession.ts";
import type { OperationConfirmationRequest } from "../../tools/ports/operationConfirmations.ts";
import type { SendMessage, SendOptions } from "./messageSender.ts";
import type { HistoricalMessageEditing } from "./useHistoricalMessageEdit.tsx";

/** All that the chat's views show and do. */
export interface ChatContextValue
  extends Omit<ChatSessionSnapshot, "error">,
    Pick<ChatSessionBinding, "stop" | "answerQuestion" | "skipQuestion" | "submitQuestionAnswers">,
    HistoricalMessageEditing {
  /** Stops the agent, and says so in the conversation. */
  cancelGeneration(): void;
  readonly onSendMessage: SendMessage;
  onSteerMessage(text?: unknown, options?: Pick<SendOptions, "attachments">): Promise<void>;
  /**
   * At most one follow-up waits at a time, and null means none. The three methods below take no ID
   * because they concern this one.
   */
  readonly queuedFollowUp: QueuedFollowUp | null;
  returnQueuedFollowUpToComposer(): void;
  removeQueuedFollowUp(): void;
  convertQueuedFollowUpToSteer(): Promise<void>;
  appendEphemeralError(text: string, errorCode?: string): void;
  /**
   * The caller chooses the ID and needs it again to take the message back.
   */
  appendOptimisticUserMessage(text: string, messageId: string): void;
  removeOptimisticUserMessage(messageId: string): void;

  readonly availableChats: readonly ProjectChat[];
  readonly currentChatId: string | null;
  /**
   * Null is accepted because `currentChatId` can be null as well, when no chat is open.
   */
  switchChat(chatId: string | null): void;
  createChat(title?: string): Promise<void>;
  deleteChat(chatId: string): Promise<void>;
  updateChat(chatId: string, patch: ChatPatch): Promise<void>;
  readonly isLoading: boolean;
  readonly isLoadingMessages: boolean;
  /** Once more, after that has failed. */
  loadMessages(): void;

  /**
   * Keyed by tool call, so that a view can find the request belonging to the call it shows.
   * Approving or rejecting also takes the payload's fingerprint, which ties the answer to a
   * particular payload and not just to the call.
   */
  readonly destructiveConfirmationsByToolCallId: ReadonlyMap<string, OperationConfirmationRequest>;
  approveDestructiveOperation(toolCallId: string, payloadFingerprint: string): void;
  rejectDestructiveOperation(toolCallId: string, payloadFingerprint: string): void;
  readonly agentMutationTurns: readonly AgentMutationTurn[];
  cancelQuestion(toolCallId: string): void;
}

/**
 * Passed on so that views can import the message type along with the context.
 */
export type { ChatMessage };

export const ChatContext = createContext<ChatContextValue | null>(null);

/**
 * For views that may also be rendered outside the provider; they have to handle null.
 */
export const useOptionalChatContext = (): ChatContextValue | null => useContext(ChatContext);

/**
 * For views that can't work without a chat: a missing provider throws here, instead of failing
 * later on a null value.
 */
export function useChatContext(): ChatContextValue {
  const value = useOptionalChatContext();
  if (!value) throw new Error("useChatContext must be used within ChatProvider");
  return value;
}
