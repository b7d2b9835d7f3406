import { useEffect, useState } from "react";
import type { ChatMessage } from "../../session/chatMessage.ts";
import { useAwaitsUser } from "../composer/useAwaitsUser.ts";
import { useChatContext } from "../provider/chatContext.ts";
import "../transcript/transcript.css";

/** Tells a screen reader when it is the user's turn. The reply itself grows, and would be read anew with each word. */
export function AgentNews() {
  const { currentChatId, isAssistantBusy, messages, pendingQuestion } = useChatContext();
  const awaitsChoice = useAwaitsUser();
  const [answeringId, setAnsweringId] = useState<string | null>(null);
  useEffect(() => {
    if (isAssistantBusy) setAnsweringId(currentChatId);
  }, [isAssistantBusy, currentChatId]);

  const isSettled = !isAssistantBusy && answeringId !== null && answeringId === currentChatId;
  return (
    <span aria-live="polite" className="studio-unseen">
      {pendingQuestion || awaitsChoice ? "The agent waits for your answer." : isSettled && agentOutcome(messages)}
    </span>
  );
}

/**
 * Nothing while the chat is still being read: its end, which tells how the run went, is missing. Nor for a message that was
 * just sent. Until its run has begun, the failure before it is the news, whose notice has gone by then.
 */
export function agentOutcome(messages: readonly Pick<ChatMessage, "role" | "metadata">[]): string {
  const { role, metadata } = messages.at(-1) ?? {};
  if (metadata?.isEphemeralError || metadata?.failure) return "The agent couldn't finish.";
  if (role !== "assistant") return "";
  return metadata?.cancelledRequest ? "The agent has stopped." : "The agent has answered.";
}
