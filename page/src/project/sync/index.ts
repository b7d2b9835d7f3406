export { askForCloudAccess, type CloudProjectAccess } from "./cloudAccess.ts";
export { CLOUD_COPY_IS_GONE, LOCAL_COPY_IS_NEWER } from "./coordinator/newerLocalCopy.ts";
export {
  createProjectSyncCoordinator,
  flushAllProjectSync,
  getProjectSyncCoordinator,
} from "./coordinator/projectSyncCoordinator.ts";
export type { SyncRecovery } from "./coordinator/repair.ts";
export { isOffline, onBackOnline } from "./network.ts";
export { holdOthersChanges } from "./outbox/othersChanges.ts";
export type {
  EntryResolution,
  OutboxDrainWorker,
  ProjectSyncState,
  ProjectSyncStatus,
  SyncConflict,
} from "./outbox/outboxDrainWorker.ts";
export { getPublicationCoordinator, keepRecoveringPublications } from "./publication/publicationCoordinator.ts";
export { activeProjectPublicationGuidance, publicationStatusDisplay } from "./publication/publicationGuidance.ts";
export { getProjectRealtimeClient, hurryRealtimeClient } from "./realtime/realtimeClientHolder.ts";
export { syncSlice, syncStore } from "./syncSlice.ts";
