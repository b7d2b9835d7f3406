import { describeApiError } from "@corvane/page/api";
import { getAppView } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { projectChats, projectStore } from "@corvane/page/project/catalog";
import {
  acceptedSessionState,
  endProjectSession,
  type ProjectSession,
  refreshWorkingProjection,
  startProjectSession,
} from "@corvane/page/project/core";
import { getProjectRealtimeClient, getProjectSyncCoordinator, syncStore } from "@corvane/page/project/sync";
import { initializationStore } from "@corvane/page/session";
import { instrumentLibrary } from "@corvane/playback/library";
import { followAssetTransfers } from "./assetTransfers.ts";
import { flushPendingSync, followPageLife } from "./followPageLife.ts";
import { followProjectSync } from "./followProjectSync.ts";
import { beginAwaitedChat, selectDefaultChat, selectDefaultTrack } from "./selectDefaults.ts";
import { showSyncStanding } from "./syncStanding.ts";
import { untilItIsHere, untilItWorks } from "./untilItWorks.ts";

/** What the page shows of the exchange with the hosted service while no project is open. */
export function showNoProject(): void {
  getProjectRealtimeClient().disconnect();
  initializationStore.getState().setBootstrapStatus("selecting");
  const sync = syncStore.getState();
  sync.setProjectSyncStatus("synced", 0);
  sync.setProjectAssetSyncSummary(null);
  sync.setProjectAssetTransferProgress(null);
  sync.setProjectConflictContext(null);
}

/**
 * Loads the open project, and keeps it and the hosted service together until the operation that this answers is called.
 * Whatever is on its way then changes nothing any more.
 */
export function openProjectResources(projectId: string): () => void {
  const closing = new AbortController();
  const { signal } = closing;
  const session = startProjectSession(projectId);
  const { setBootstrapStatus } = initializationStore.getState();
  let isOnThisDevice = false;

  const hasLocalOnlyHydration = () =>
    isOnThisDevice || (getAppView().lists.tracksByProject.get(projectId)?.length ?? 0) > 0;
  const boot = () => getProjectSyncCoordinator().bootProject(projectId, { hasLocalOnlyHydration });

  const isHopeless = (error: unknown) => isHopelessBoot(session, error);

  async function load(): Promise<void> {
    isOnThisDevice = await refreshWorkingProjection(session, "boot");
    if (signal.aborted) return;
    if (isOnThisDevice) {
      // It can be worked on at once, also without a network.
      untilItWorks(boot, signal, isHopeless).catch((error) =>
        pageLogger.error("[ProjectResourceManager] Background sync boot failed after local hydration:", error),
      );
    } else {
      await untilItIsHere(boot, () => acceptedSessionState(session) !== null, signal, isHopeless);
      if (!signal.aborted && isLostProject(session)) throw new Error("The store has nothing of this project.");
    }

    const steps = [
      () => selectDefaultTrack(getAppView(), projectId),
      () => showSyncStanding(projectId, signal),
      () => projectChats().loadChats(projectId),
      selectDefaultChat,
      () => beginAwaitedChat(projectId),
      refreshSummary,
      () => setBootstrapStatus("ready"),
      () => projectStore.getState().consumePendingPublicationBlockedFix(projectId),
    ];
    for (const step of steps) {
      if (signal.aborted) return;
      await step();
    }
  }

  followProjectSync(session, boot, signal);
  followPageLife(boot, signal, isHopeless);
  const { refreshSummary } = followAssetTransfers(projectId, signal);
  setBootstrapStatus("loading");
  void instrumentLibrary.ensureManifestInstruments();
  load().catch((error) => {
    if (signal.aborted) return;
    pageLogger.error("[ProjectResourceManager] Failed to load project resources:", error);
    setBootstrapStatus("selecting");
  });

  return () => {
    closing.abort();
    endProjectSession(session);
    flushPendingSync();
    getProjectRealtimeClient().disconnect();
  };
}

/**
 * A restored copy of the store may list a project without its contents. Nobody else has them, and whoever waited for them
 * would see it being opened for ever.
 */
export function isLostProject(session: ProjectSession, projects = projectStore.getState().projects): boolean {
  const project = projects.find(({ id }) => id === session.projectId);
  return project?.lifecycle === "local_only" && acceptedSessionState(session) === null;
}

/** Nothing will ever come of a project that the service refuses, unless this device has it, or has got it since. */
export function isHopelessBoot(session: ProjectSession, error: unknown): boolean {
  const { status } = describeApiError(error);
  return (status === 403 || status === 404) && acceptedSessionState(session) === null;
}
