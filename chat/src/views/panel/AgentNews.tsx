import { useEffect, useState } from "react";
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

  const { cancelledRequest, isEphemeralError } = messages.at(-1)?.metadata ?? {};
  function news(): string {
    if (pendingQuestion || awaitsChoice) return "The agent waits for your answer.";
    if (isAssistantBusy || answeringId === null || answeringId !== currentChatId) return "";
    if (isEphemeralError) return "The agent couldn't finish.";
    return cancelledRequest ? "The agent has stopped." : "The agent has answered.";
  }
  return (
    <span aria-live="polite" className="sr-only">
      {news()}
    </span>
  );
}
