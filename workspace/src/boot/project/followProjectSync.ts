/*
 * Connects the realtime client and the sync coordinator to one open session. Snapshots, events,
 * refusals and resync requests are taken only for this project and handed on to the coordinator,
 * the snapshot seeding or boot. Status and conflict reports go to the sync store under their own
 * project ids. All subscriptions are collected in one list, which the abort signal clears.
 */
import { pageLogger } from "@corvane/page/log";
import { projectStore } from "@corvane/page/project/catalog";
import { type ProjectSession, refreshWorkingProjection, seedProjectSnapshot } from "@corvane/page/project/core";
import { getProjectRealtimeClient, getProjectSyncCoordinator, syncStore } from "@corvane/page/project/sync";

/** Takes in what the hosted service tells of the open project, and shows how its sync stands, until the signal. */
export function followProjectSync(session: ProjectSession, boot: () => Promise<void>, signal: AbortSignal): void {
  const { projectId } = session;
  const coordinator = getProjectSyncCoordinator();
  const realtime = getProjectRealtimeClient();
  const { setProjectSyncStatus, setProjectConflictContext } = syncStore.getState();

  // The handlers start their work without waiting for it, so failures end here. After the abort
  // they are dropped, since the project they concern is closed.
  const run = (onFailure: string, work: Promise<unknown>) =>
    void work.catch((error) => {
      if (!signal.aborted) pageLogger.error(onFailure, error);
    });
  const isOurs = (id: string) => !signal.aborted && id === projectId;

  const stops = [
    realtime.onSnapshot((snapshot) => {
      if (!isOurs(snapshot.projectId)) return;
      async function seed(): Promise<void> {
        // A snapshot may arrive while the project still boots, and is applied only afterwards. The
        // signal has to be asked again, as the project may have been closed during the wait.
        await coordinator.whenBooted(projectId);
        if (signal.aborted) return;
        // The entry in the project list goes before the copy in the snapshot, which serves only
        // when the list has none.
        const project = projectStore.getState().projects.find(({ id }) => id === projectId) ?? snapshot.project;
        // The projection is refreshed only if seeding answers that it should be.
        if (await seedProjectSnapshot(snapshot, { project })) await refreshWorkingProjection(session, "boot");
      }
      run("[ProjectResourceManager] Failed to apply realtime snapshot:", seed());
    }),
    realtime.onEvent((event) => {
      if (!isOurs(event.projectId)) return;
      run("[ProjectResourceManager] Failed to apply realtime project event:", coordinator.handleRealtimeEvent(event));
    }),
    realtime.onReject((rejection) => {
      if (!isOurs(rejection.projectId)) return;
      run("[ProjectResourceManager] Failed to handle a refused edit:", coordinator.handleRealtimeReject(rejection));
    }),
    realtime.onResyncNeeded((id) => {
      if (!isOurs(id)) return;
      // One attempt, whose failure is just logged: the retries of untilItWorks don't cover this
      // call.
      run("[ProjectResourceManager] Failed to recover realtime sync after resync request:", boot());
    }),

    // These tell of every project.
    coordinator.worker.onStatus(({ projectId: id, status, pendingCount, reason }) =>
      setProjectSyncStatus(status, pendingCount, id, reason),
    ),
    coordinator.onConflictResolved((id) => setProjectConflictContext(null, id)),
    coordinator.onConflictContext(({ projectId: id, context }) => {
      setProjectConflictContext(context, id);
      setProjectSyncStatus("conflict", context.conflictedClientOpIds.length, id);
    }),
  ];
  // An already aborted signal fires no event, so it must still be open when this function is
  // called.
  signal.addEventListener("abort", () => {
    for (const stop of stops) stop();
  });
}
