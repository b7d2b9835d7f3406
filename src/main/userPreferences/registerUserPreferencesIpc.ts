import { registerPlainEdge, userPreferencesEdge } from "@corvane/agent";
import type { PageRequest, PageRequests } from "@corvane/desktop";
import {
  getLastOpenProject,
  getStoredMachinePreferences,
  setLastOpenProject,
  setMachinePreferences,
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
      set: (_, patch) => setMachinePreferences(patch),
      getLastOpenProject: (_, userId) => getLastOpenProject(userId),
      setLastOpenProject: (_, userId, value) => setLastOpenProject(userId, value),
    },
    { assertTrustedSender },
  );
}
