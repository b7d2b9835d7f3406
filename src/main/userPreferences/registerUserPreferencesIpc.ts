/*
 * Connects the page's preference channels to the functions that read and change the stored
 * preferences, and hands the sender check on to the edge.
 */
import { registerPlainEdge, userPreferencesEdge } from "@corvane/agent";
import type { PageRequest, PageRequests } from "@corvane/desktop";
import {
  getLastOpenProject,
  getStoredMachinePreferences,
  setLastOpenProject,
  setMachinePreferences,
  whyPreferencesAreUnsaved,
} from "./userPreferences.ts";

export function registerUserPreferencesIpc({
  requests,
  assertTrustedSender,
}: {
  requests: Pick<PageRequests, "handle">;
  assertTrustedSender: (request: PageRequest) => void;
}): void {
  registerPlainEdge(
    requests,
    userPreferencesEdge,
    {
      get: getStoredMachinePreferences,
      async set(_, patch) {
        const preferences = await setMachinePreferences(patch);
        // Setting answers the new preferences even when writing them has failed, so the failure is
        // asked for separately, and thrown to make the page's call reject.
        const trouble = whyPreferencesAreUnsaved();
        if (trouble) throw new Error(trouble);
        return preferences;
      },
      getLastOpenProject: (_, userId) => getLastOpenProject(userId),
      setLastOpenProject: (_, userId, value) => setLastOpenProject(userId, value),
    },
    { assertTrustedSender },
  );
}
