import { useSyncExternalStore } from "react";
import { isChatToolPart } from "../../session/chatMessage.ts";
import { useMediaRequests } from "../cards/media/mediaRequests.ts";
import { useChatContext } from "../provider/chatContext.ts";

/** Whether the agent has stopped at a card in the open chat, until the user presses one of its buttons. */
export function useAwaitsUser(): boolean {
  const { messages, destructiveConfirmationsByToolCallId: confirmations } = useChatContext();
  const requests = useMediaRequests();
  const callIds = messages.at(-1)?.parts.flatMap((part) => (isChatToolPart(part) ? [part.toolCallId] : [])) ?? [];
  return useSyncExternalStore(requests.subscribe, () =>
    callIds.some((id) => confirmations.has(id) || requests.getPublicSnapshot(id)?.phase === "awaiting_user"),
  );
}
