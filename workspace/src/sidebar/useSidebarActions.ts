/*
 * Gives a component the sidebar's actions, and keeps the same object between renders until the
 * chat registry or notify changes.
 */
import { useChatSessionRegistry } from "@corvane/chat/state";
import { usePlatformAdapter } from "@corvane/page/ui";
import { useMemo } from "react";
import { createSidebarActions, type SidebarActions } from "./sidebarActions.ts";

export function useSidebarActions(): SidebarActions {
  const registry = useChatSessionRegistry();
  const { notify } = usePlatformAdapter();
  return useMemo(() => createSidebarActions({ registry, notify }), [registry, notify]);
}
