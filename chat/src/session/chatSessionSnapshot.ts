import type { PendingQuestion } from "../tools/questions/pendingQuestion.ts";
import type { ChatMessage } from "./chatMessage.ts";

/** A chat's session as the views render it. */
export interface ChatSessionSnapshot {
  readonly messages: readonly ChatMessage[];
  readonly isStreaming: boolean;
  readonly isAssistantBusy: boolean;
  readonly isCompactingContext: boolean;
  /** The connection broke, and the reply will go on by itself. */
  readonly isAwaitingNetworkResume: boolean;
  readonly error: unknown;
  readonly authError: string | null;
  readonly pendingQuestion: PendingQuestion | null;
}

/** Shown while a chat has no session. */
export const DEFAULT_CHAT_SESSION_SNAPSHOT: ChatSessionSnapshot = Object.freeze({
  messages: [],
  isStreaming: false,
  isAssistantBusy: false,
  isCompactingContext: false,
  isAwaitingNetworkResume: false,
  error: null,
  authError: null,
  pendingQuestion: null,
});
