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
  const handle = (channel: string, answer: (...args: unknown[]) => unknown) =>
    requests.handle(channel, (request, ...args) => {
      assertTrustedSender(request);
      return answer(...args);
    });
  handle("user-preferences/get", getStoredMachinePreferences);
  handle("user-preferences/set", setMachinePreferences);
  handle("user-preferences/get-last-project", getLastOpenProject);
  handle("user-preferences/set-last-project", setLastOpenProject);
}
