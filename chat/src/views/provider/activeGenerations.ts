import { repairInterruptedChatMessages } from "@corvane/agent-contracts";
import { type ChatMessage, withoutEphemeralErrors } from "../../session/chatMessage.ts";
import type { ChatSessionRegistry } from "../../state/chatSessionRegistry.ts";

/**
 * Ends the turns of a project that is about to go, and keeps what they have said so far. What waits in its chats isn't
 * sent any more until `resumeFollowUpDrain`. A reply that still came in would be written below the notice of its end, so
 * each turn is stopped first.
 */
export async function finalizeActiveGenerationMessages(
  registry: ChatSessionRegistry,
  projectId: string,
  save: (chatId: string, messages: readonly ChatMessage[]) => Promise<void>,
): Promise<void> {
  registry.suppressFollowUpDrain(projectId);
  for (const chatId of registry.activeGenerationsForProject(projectId)) {
    const session = registry.getSession(chatId);
    if (!session) continue;
    session.cancel();
    const { messages } = repairInterruptedChatMessages(session.getSnapshot().messages, chatId, "always");
    session.setMessages(messages as ChatMessage[]);
    await save(chatId, withoutEphemeralErrors(messages as ChatMessage[]));
  }
}
