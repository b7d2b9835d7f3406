import { chatStore } from "../../state/chatSlice.ts";
import { type QueuedFollowUp, withFollowUpDelivery } from "../../state/queuedFollowUp.ts";
import { trackChatEvent } from "./trackChatEvent.ts";

/** For a message that the running turn has no use for any more: it becomes the next turn. */
export function convertSteerToQueue(chatId: string): boolean {
  const followUp = chatStore.getState().queuedFollowUpByChatId.get(chatId);
  return followUp?.delivery === "steer" && queueFollowUpInsteadOfSteer(chatId, followUp);
}

/** False when another follow-up waits in its place. */
export function queueFollowUpInsteadOfSteer(chatId: string, followUp: QueuedFollowUp): boolean {
  const { queuedFollowUpByChatId, updateQueuedFollowUpIfId, setQueuedFollowUp } = chatStore.getState();
  const queued = withFollowUpDelivery(followUp, "queue");
  if (!queuedFollowUpByChatId.has(chatId)) setQueuedFollowUp(chatId, queued);
  else if (!updateQueuedFollowUpIfId(chatId, followUp.id, queued)) return false;
  trackChatEvent("agent_steer_converted_to_queue", followUp.projectId, { chatId });
  return true;
}
