import { defineStoreSlice } from "../store/storeSlice.ts";

/** How far the page is with opening a project. What must not see half a project waits for "ready". */
type BootstrapStatus = "idle" | "selecting" | "loading" | "ready";

export interface InitializationState {
  bootstrapStatus: BootstrapStatus;
  setBootstrapStatus(status: BootstrapStatus): void;
}

export const { slice: initializationSlice, store: initializationStore } = defineStoreSlice<InitializationState>(
  "initialization",
  (set) => ({
    bootstrapStatus: "idle",
    setBootstrapStatus: (bootstrapStatus) => set({ bootstrapStatus }),
  }),
);
