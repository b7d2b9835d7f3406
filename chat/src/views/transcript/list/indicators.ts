import type { ChatMessage } from "../../../session/chatMessage.ts";
import { hasInProgressActivity, hasVisibleAssistantContent, latestAssistantMessageOfTurn } from "./progress.ts";

/** So long nothing new has to be seen before the agent is said to be at work. */
export const WORKING_INDICATOR_IDLE_GAP_MS = 500;

export interface IndicatorDecision {
  readonly show: boolean;
  /** The message that carries it; without one it has a row of its own. */
  readonly targetId?: string;
}

const HIDDEN: IndicatorDecision = Object.freeze({ show: false });

export function decideWorkingIndicator({
  messages,
  isBusy,
  isForced,
  hasPaused,
}: {
  readonly messages: readonly ChatMessage[];
  readonly isBusy: boolean;
  readonly isForced: boolean;
  /** Whether nothing new was seen for that long, or nothing at all. */
  readonly hasPaused: boolean;
}): IndicatorDecision {
  if (isForced) return shownOn(messages.findLast(({ role }) => role === "assistant"));
  if (!isBusy || messages.length === 0 || !hasPaused) return HIDDEN;
  const reply = latestAssistantMessageOfTurn(messages);
  return reply && hasInProgressActivity(reply) ? HIDDEN : shownOnVisible(reply);
}

export function decideReconnectingIndicator({
  messages,
  isBusy,
  isOnline,
  isAwaitingResume,
}: {
  readonly messages: readonly ChatMessage[];
  readonly isBusy: boolean;
  readonly isOnline: boolean;
  readonly isAwaitingResume: boolean;
}): IndicatorDecision {
  if (!isBusy || (isOnline && !isAwaitingResume)) return HIDDEN;
  return shownOnVisible(latestAssistantMessageOfTurn(messages));
}

const shownOn = (message: ChatMessage | undefined): IndicatorDecision => ({ show: true, targetId: message?.id });

const shownOnVisible = (reply: ChatMessage | undefined): IndicatorDecision =>
  shownOn(reply && hasVisibleAssistantContent(reply) ? reply : undefined);
