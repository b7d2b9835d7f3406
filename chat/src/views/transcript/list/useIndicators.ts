import { useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { useChatDisplayOptions } from "../../../session/chatDisplayOptions.ts";
import { chatStore } from "../../../state/chatSlice.ts";
import { useChatContext } from "../../provider/chatContext.ts";
import { type AwaitingResumeByChat, nextAwaitingResumeState, updateAwaitingResumeByChat } from "./awaitingResume.ts";
import {
  decideReconnectingIndicator,
  decideWorkingIndicator,
  type IndicatorDecision,
  WORKING_INDICATOR_IDLE_GAP_MS,
} from "./indicators.ts";
import { chatProgressSignature } from "./progress.ts";
import { useOnlineStatus } from "./useOnlineStatus.ts";

/** For the life of the page: a chat that is shown again still waits for its reply to go on. */
let awaitingResumeByChat: AwaitingResumeByChat = new Map();

export interface ListIndicators {
  readonly working: IndicatorDecision;
  readonly reconnecting: IndicatorDecision;
  readonly isCompacting: boolean;
}

/** Which sign of the agent's work is shown, and where. */
export function useIndicators(): ListIndicators {
  const { messages, isAssistantBusy, isCompactingContext, isAwaitingNetworkResume } = useChatContext();
  const chatId = chatStore.use.currentChatId();
  const { workingIndicatorChatIds } = useChatDisplayOptions();
  const isOnline = useOnlineStatus();
  // Nobody waits for a chat at rest, so nothing is read.
  const signature = useMemo(
    () => (isAssistantBusy ? chatProgressSignature(messages) : undefined),
    [messages, isAssistantBusy],
  );
  const hasPaused = useHasPaused(isAssistantBusy, signature);

  const resume = { isBusy: isAssistantBusy, isOnline, signature, forceAwaitingResume: isAwaitingNetworkResume };
  const { awaitingResume } = nextAwaitingResumeState(resume, (chatId && awaitingResumeByChat.get(chatId)) || undefined);
  useEffect(() => {
    awaitingResumeByChat = updateAwaitingResumeByChat(awaitingResumeByChat, chatId, {
      isBusy: isAssistantBusy,
      isOnline,
      signature,
      forceAwaitingResume: isAwaitingNetworkResume,
    });
  }, [chatId, isAssistantBusy, isOnline, signature, isAwaitingNetworkResume]);

  return useMemo(() => {
    const isAwaitingResume = chatId !== null && awaitingResume;
    const reconnecting = decideReconnectingIndicator({ messages, isBusy: isAssistantBusy, isOnline, isAwaitingResume });
    const working = decideWorkingIndicator({
      messages,
      isBusy: isAssistantBusy && !isCompactingContext && !reconnecting.show,
      isForced: chatId !== null && workingIndicatorChatIds.includes(chatId) && !reconnecting.show,
      hasPaused,
    });
    return { working, reconnecting, isCompacting: isCompactingContext && !reconnecting.show };
  }, [
    messages,
    isAssistantBusy,
    isCompactingContext,
    isOnline,
    chatId,
    awaitingResume,
    workingIndicatorChatIds,
    hasPaused,
  ]);
}

/**
 * Whether the reply has stood still for a while, or has nothing to show yet. One timer for each change: the list is drawn
 * again only when the answer changes.
 */
function useHasPaused(isBusy: boolean, signature: string | undefined): boolean {
  const [hasPaused, setPaused] = useState(true);
  const lastProgressAt = useRef<number | null>(null);
  useLayoutEffect(() => {
    if (!isBusy) {
      lastProgressAt.current = null;
      return;
    }
    if (signature) lastProgressAt.current = performance.now();
    const last = lastProgressAt.current;
    const wait = last === null ? 0 : last + WORKING_INDICATOR_IDLE_GAP_MS - performance.now();
    setPaused(wait <= 0);
    if (wait <= 0) return;
    const timer = setTimeout(() => setPaused(true), wait);
    return () => clearTimeout(timer);
  }, [isBusy, signature]);
  return hasPaused;
}
