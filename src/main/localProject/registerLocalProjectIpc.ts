/*
 * Builds the local project service and registers it on the desktop's requests together with the
 * sender check.
 */
import { localProjectEdge, registerEdge } from "@corvane/agent";
import type { Desktop, PageRequest } from "@corvane/desktop";
import { getAssetApiClient } from "../assets/index.ts";
import { serveLocalProject } from "./localProjectHandlers.ts";
import { getLocalProjectRepository } from "./localProjectRepository.ts";

export function registerLocalProjectIpc({
  desktop,
  assertTrustedSender,
}: {
  desktop: { app: Pick<Desktop["app"], "isPackaged">; requests: Pick<Desktop["requests"], "handle"> };
  assertTrustedSender: (request: PageRequest) => void;
}): void {
  // The repository getter is handed over uncalled, and the asset client is looked up only when a
  // configuration arrives.
  const serve = serveLocalProject(
    getLocalProjectRepository,
    // The sign-in comes by another road, and must not be lost here.
    ({ apiBaseUrl }) => getAssetApiClient().configure({ apiBaseUrl }),
    { deepChecks: !desktop.app.isPackaged },
  );
  registerEdge(desktop.requests, localProjectEdge, serve, assertTrustedSender);
}
