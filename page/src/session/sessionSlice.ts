/*
 * Keeps which project is open and whether one is loading; at first none is open or loading.
 */
import { defineStoreSlice } from "../store/storeSlice.ts";

export interface SessionState {
  /** Empty while no project is open. */
  projectId: string;
  projectName: string;
  projectLoading: boolean;
}

export const { slice: sessionSlice, store: sessionStore } = defineStoreSlice<SessionState>("session", () => ({
  projectId: "",
  projectName: "",
  projectLoading: false,
}));
