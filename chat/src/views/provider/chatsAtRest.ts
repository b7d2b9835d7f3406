import type { ChatSessionRegistry } from "../../state/chatSessionRegistry.ts";

/** Tells of each chat in which the agent has come to rest. */
export function onChatAtRest(registry: ChatSessionRegistry, listener: (chatId: string) => void): () => void {
  let generating = new Set(registry.getGeneratingChatIds());
  return registry.subscribe(() => {
    const rested = generating.difference(registry.getGeneratingChatIds());
    generating = new Set(registry.getGeneratingChatIds());
    for (const chatId of rested) listener(chatId);
  });
}
