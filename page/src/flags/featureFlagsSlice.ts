import { FEATURE_FLAGS_OFF, type FeatureFlagKey, type FeatureFlags } from "@corvane/api-contracts";
import { getAgentApiService } from "../api/agentApiServiceHolder.ts";
import { pageLogger } from "../log/pageLogger.ts";
import { defineStoreSlice } from "../store/storeSlice.ts";
import { readStoredFeatureFlags, storeFeatureFlags } from "./storedFeatureFlags.ts";

const MIN_FETCH_INTERVAL_MS = 60_000;

interface FeatureFlagsState {
  /** As they apply now, with those that a developer has forced on. */
  flags: FeatureFlags;
  forceFeatureFlags(names: readonly FeatureFlagKey[]): void;
  /** Null while nobody is signed in. */
  setFeatureFlagsUser(userId: string | null): void;
  /** Asks the hosted service, at most once a minute unless it failed. */
  refreshFeatureFlags(): Promise<void>;
}

export const { slice: featureFlagsSlice, store: featureFlagsState } = defineStoreSlice<FeatureFlagsState>(
  "featureFlags",
  (set) => {
    let user: string | null = null;
    let lastKnown = FEATURE_FLAGS_OFF;
    let forced: readonly FeatureFlagKey[] = [];
    let lastFetchTime = Number.NEGATIVE_INFINITY;
    /** Tells an answer that is still wanted from one for another user, or one that a later fetch has overtaken. */
    let generation = 0;

    const publish = () => set({ flags: { ...lastKnown, ...Object.fromEntries(forced.map((name) => [name, true])) } });

    return {
      flags: FEATURE_FLAGS_OFF,

      forceFeatureFlags(names) {
        forced = names;
        publish();
      },

      setFeatureFlagsUser(userId) {
        user = userId;
        generation += 1;
        lastFetchTime = Number.NEGATIVE_INFINITY;
        lastKnown = (userId !== null && readStoredFeatureFlags(userId)) || FEATURE_FLAGS_OFF;
        publish();
      },

      async refreshFeatureFlags() {
        const now = Date.now();
        if (user === null || now - lastFetchTime < MIN_FETCH_INTERVAL_MS) return;
        lastFetchTime = now;
        generation += 1;
        const [askedFor, askedIn] = [user, generation];
        try {
          const { flags } = await getAgentApiService().getFeatureFlags();
          if (askedIn !== generation) return;
          lastKnown = flags;
          storeFeatureFlags(askedFor, flags);
          publish();
        } catch (error) {
          if (askedIn !== generation) return;
          lastFetchTime = Number.NEGATIVE_INFINITY;
          pageLogger.warn("[FeatureFlags] Unable to fetch feature flags; keeping the last known values", error);
        }
      },
    };
  },
);

export const useFeatureFlag = (name: FeatureFlagKey): boolean => featureFlagsState(({ flags }) => flags[name]);

export const isFeatureFlagEnabled = (name: FeatureFlagKey): boolean => featureFlagsState.getState().flags[name];
