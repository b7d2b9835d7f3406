/*
 * Gives a component the registry's stream snapshot and renders it again when that snapshot
 * changes, together with two of the registry's own functions for asking about a chat or a project.
 */
import { useMemo, useSyncExternalStore } from "react";
import { useChatSessionRegistry } from "./ChatRuntimeProvider.tsx";
import type { ChatSessionRegistry } from "./chatSessionRegistry.ts";
import type { ChatStreamSnapshot } from "./chatStreams.ts";

interface ChatStreamCapacity
  extends Omit<ChatStreamSnapshot, "canStartNewStream">,
    Pick<ChatSessionRegistry, "isChatGenerating" | "activeGenerationsForProject"> {
  canStartNewStream(): boolean;
}

/** How much the agent has to do, and whether it can take on more. */
export function useChatStreamCapacity(): ChatStreamCapacity {
  const registry = useChatSessionRegistry();
  const snapshot = useSyncExternalStore(registry.subscribe, registry.getStreamSnapshot);
  return useMemo(() => {
    // Both are called without the registry in front of them, so neither may depend on its
    // receiver.
    const { isChatGenerating, activeGenerationsForProject } = registry;
    return {
      ...snapshot,
      isChatGenerating,
      activeGenerationsForProject,
      canStartNewStream: () => snapshot.canStartNewStream,
    };
  }, [registry, snapshot]);
}
