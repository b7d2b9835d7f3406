/*
 * Fetches the model presets of a user from the hosted service, keeps the last answer in a store
 * slice, and hands it out only to the user it was fetched for. A fetch registers itself as the
 * latest request, and its result counts only while that holds, so a newer fetch, a change of user
 * or the closing of the slice makes it void. A 404 clears the snapshot; other failures keep it,
 * and all but contract errors lead to another try. Readers compare the snapshot's user id with the
 * current one, inside React through the hooks and outside through a plain function.
 */
import { AgentApiContractError, AgentApiError } from "../api/agentApiError.ts";
import type { AgentApiService } from "../api/agentApiService.ts";
import { getAgentApiService } from "../api/agentApiServiceHolder.ts";
import { pageLogger } from "../log/pageLogger.ts";
import { useAuth } from "../session/AuthProvider.tsx";
import { getAuthenticatedUserId, onAuthenticatedUserChanged } from "../session/authenticatedUser.ts";
import { defineStoreSlice } from "../store/storeSlice.ts";

/** The hosted service's answer for one user. */
export type ModelPresets = Awaited<ReturnType<AgentApiService["getModelPresets"]>>;
export type ModelPreset = ModelPresets["presets"][number];

interface ModelPresetsSnapshot {
  readonly userId: string;
  readonly presets: ModelPresets;
}

interface ModelPresetsState {
  modelPresetsSnapshot: ModelPresetsSnapshot | null;
  /** "stale": the last answer is an older one; "unavailable": the service has no presets. */
  modelPresetsStatus: "idle" | "ready" | "stale" | "unavailable";
  /** Null when there is no answer, or it came too late to count. */
  fetchModelPresets(userId: string | null): Promise<ModelPresets | null>;
}

const RETRY_MS = 5000;

/** Answers to any other request are dropped. */
let latestRequest: { readonly userId: string } | null = null;

export const { slice: modelPresetsSlice, store: modelPresetsStore } = defineStoreSlice<ModelPresetsState>(
  "modelPresets",
  (set, get) => ({
    modelPresetsSnapshot: null,
    modelPresetsStatus: "idle",
    async fetchModelPresets(userId) {
      if (userId === null) return null;
      const request = { userId };
      // The object's identity is compared later, not the user id, so two fetches for the same user
      // are still told apart.
      latestRequest = request;
      try {
        const presets = await getAgentApiService().getModelPresets();
        if (latestRequest !== request) return null;
        set({ modelPresetsSnapshot: { userId, presets }, modelPresetsStatus: "ready" });
        return presets;
      } catch (error) {
        // An overtaken request that fails must not mark a newer answer as stale, nor start retries
        // of its own.
        if (latestRequest !== request) return null;
        if (error instanceof AgentApiError && error.status === 404) {
          set({ modelPresetsSnapshot: null, modelPresetsStatus: "unavailable" });
        } else {
          // Told once: without a network this goes on for hours.
          if (get().modelPresetsStatus !== "stale") {
            pageLogger.warn("[ModelPresets] Unable to fetch model presets:", error);
          }
          // The snapshot is left as it is, so readers go on with the older presets if there are
          // some.
          set({ modelPresetsStatus: "stale" });
          // Nobody else asks again before the settings change. What can't be read now can't be read later either.
          const retry = () => latestRequest === request && void get().fetchModelPresets(userId);
          // The timer isn't cleared anywhere. Its callback does nothing once another request,
          // another user or the closing has replaced this one.
          if (!(error instanceof AgentApiContractError)) setTimeout(retry, RETRY_MS);
        }
        return null;
      }
    },
  }),
  {
    connect() {
      const stopListening = onAuthenticatedUserChanged(forgetOtherUsers);
      return () => {
        stopListening();
        // Voids a running fetch and a waiting retry, which could otherwise write to the store
        // after the slice was closed.
        latestRequest = null;
      };
    },
  },
);

function forgetOtherUsers(userId: string | null): void {
  // A request for the user who is now signed in may go on. After signing out the id is null, which
  // no request carries.
  if (latestRequest?.userId !== userId) latestRequest = null;
  const { modelPresetsSnapshot } = modelPresetsStore.getState();
  if (modelPresetsSnapshot && modelPresetsSnapshot.userId !== userId) {
    modelPresetsStore.setState({ modelPresetsSnapshot: null, modelPresetsStatus: "idle" });
  }
}

export const presetsForUser = (
  snapshot: ModelPresetsSnapshot | null,
  userId: string | null | undefined,
): ModelPresets | null => (snapshot && snapshot.userId === userId ? snapshot.presets : null);

export interface UserModelPresets {
  readonly presets: ModelPresets | null;
  readonly presetsUnavailable: boolean;
}

export const readModelPresetsState = (): UserModelPresets => userModelPresets(modelPresetsStore.getState());

export function useModelPresetsState(): UserModelPresets {
  const modelPresetsSnapshot = modelPresetsStore.use.modelPresetsSnapshot();
  const modelPresetsStatus = modelPresetsStore.use.modelPresetsStatus();
  return userModelPresets({ modelPresetsSnapshot, modelPresetsStatus });
}

export function useUserModelPresets(): ModelPresets | null {
  const { authUser } = useAuth();
  return presetsForUser(modelPresetsStore.use.modelPresetsSnapshot(), authUser?.id);
}

/**
 * The user id is read at the call and not subscribed to. Hooks still follow a change of user,
 * because forgetOtherUsers then clears the snapshot.
 */
const userModelPresets = ({
  modelPresetsSnapshot,
  modelPresetsStatus,
}: Pick<ModelPresetsState, "modelPresetsSnapshot" | "modelPresetsStatus">): UserModelPresets => ({
  presets: presetsForUser(modelPresetsSnapshot, getAuthenticatedUserId()),
  presetsUnavailable: modelPresetsStatus === "unavailable",
});
