/*
 * Tells a component whether the page is online, and draws it again when an online or offline event
 * changes the answer.
 */
import { isOffline } from "@corvane/page/project/sync";
import { useSyncExternalStore } from "react";

export const useOnlineStatus = (): boolean => useSyncExternalStore(subscribe, () => !isOffline());

/**
 * Outside the hook it stays the same function; React would subscribe anew for a changed one.
 */
function subscribe(listener: () => void): () => void {
  addEventListener("online", listener);
  addEventListener("offline", listener);
  return () => {
    removeEventListener("online", listener);
    removeEventListener("offline", listener);
  };
}
