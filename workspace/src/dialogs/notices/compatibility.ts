import { getStudioCompatibility, onStudioCompatibilityChanged, type StudioCompatibility } from "@corvane/page/api";
import { useSyncExternalStore } from "react";
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";

/** Until the next start: no update can be had, and the user goes on with what is on this device. */
const workOfflineStore = createStore<{ readonly isOffline: boolean }>(() => ({ isOffline: false }));

export const workOffline = (): void => workOfflineStore.setState({ isOffline: true });

export const useStudioCompatibility = (): StudioCompatibility =>
  useSyncExternalStore(onStudioCompatibilityChanged, getStudioCompatibility);

/** Whether the studio can't be used before it has been updated. */
export function useIsUpdateRequired(): boolean {
  const { status } = useStudioCompatibility();
  const isOffline = useStore(workOfflineStore, (state) => state.isOffline);
  return status === "update_required" && !isOffline;
}
