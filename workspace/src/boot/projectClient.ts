import { projectStore } from "@corvane/page/project/catalog";
import { hasLocalProjectBridge, initOpQueueStore } from "@corvane/page/project/core";
import { createProjectSyncCoordinator, keepRecoveringPublications } from "@corvane/page/project/sync";
import { followNetwork } from "./project/followNetwork.ts";

let isStarted = false;

export const isProjectClientStarted = (): boolean => isStarted;

/** Begins what keeps projects and the hosted service together, once there is a client for the service. */
export function startProjectClient(): void {
  if (isStarted || !hasLocalProjectBridge()) return;
  initOpQueueStore();
  createProjectSyncCoordinator();
  isStarted = true;
  keepRecoveringPublications((entries) => projectStore.getState().applyBootPublicationRecoveryResults(entries));
  followNetwork();
}
