/*
 * Ties the flags' store to the session with effects that run in their written order: the
 * overrides, then the user, whose stored flags show at once, then a request as soon as the service
 * can be asked.
 */
import { useEffect } from "react";
import { useAuth } from "../session/AuthProvider.tsx";
import { readFeatureFlagOverrides } from "./featureFlagOverrides.ts";
import { featureFlagsState } from "./featureFlagsSlice.ts";

/** Keeps the flags those of whoever is signed in. It shows nothing. */
export function FeatureFlagsHost({ apiReady }: { apiReady: boolean }): null {
  const { isAuthenticated, authUser } = useAuth();
  const userId = (isAuthenticated && authUser?.id) || null;
  const { forceFeatureFlags, setFeatureFlagsUser, refreshFeatureFlags } = featureFlagsState.getState();

  useEffect(() => forceFeatureFlags(readFeatureFlagOverrides()), [forceFeatureFlags]);
  useEffect(() => setFeatureFlagsUser(userId), [setFeatureFlagsUser, userId]);
  // Must stay below the effect that sets the user, since a refresh without one returns unasked.
  // The focus may come often: the store itself drops calls within a minute.
  useEffect(() => {
    if (userId === null || !apiReady) return undefined;
    void refreshFeatureFlags();
    window.addEventListener("focus", refreshFeatureFlags);
    return () => window.removeEventListener("focus", refreshFeatureFlags);
  }, [refreshFeatureFlags, userId, apiReady]);
  return null;
}
