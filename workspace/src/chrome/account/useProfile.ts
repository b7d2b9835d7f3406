import type { ProfileRow } from "@corvane/api-contracts";
import { whenAgentApiServiceReady } from "@corvane/page/api";
import { useEffect } from "react";
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";

interface AccountMenuCache {
  readonly accountMenuCacheUserId: string | null;
  readonly profile: ProfileRow | null;
}

const EMPTY: AccountMenuCache = { accountMenuCacheUserId: null, profile: null };
/** The menu is made anew whenever the sidebar opens or closes. What is known of its user outlives it. */
const cache = createStore<AccountMenuCache>(() => EMPTY);

/** How the signed-in user shows themselves; null while that isn't known. */
export function useProfile(userId: string | null): ProfileRow | null {
  useEffect(() => loadProfile(userId), [userId]);
  return useStore(cache, () => knownProfile(userId));
}

export function knownProfile(userId: string | null): ProfileRow | null {
  const { accountMenuCacheUserId, profile } = cache.getState();
  return accountMenuCacheUserId === userId ? profile : null;
}

export const forgetProfile = (): void => cache.setState(EMPTY);

/** Asks for the profile once. What it answers makes an answer that is still to come count for nothing. */
export function loadProfile(userId: string | null): () => void {
  if (cache.getState().accountMenuCacheUserId !== userId) forgetProfile();
  let isWanted = userId !== null;
  const keep = (profile: ProfileRow | null) => {
    if (isWanted) cache.setState({ accountMenuCacheUserId: userId, profile });
  };
  if (isWanted) {
    whenAgentApiServiceReady()
      .then((service) => service.getProfile())
      .then(
        (answer) => keep(answer.profile),
        // The account's own name does as well, and a service may know no profiles at all.
        () => keep(null),
      );
  }
  return () => {
    isWanted = false;
  };
}
