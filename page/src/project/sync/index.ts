export * from "./cloudAccess.ts";
export * from "./conflictSnapshot.ts";
export * from "./coordinator/cloudMissing.ts";
export { LOCAL_COPY_IS_NEWER } from "./coordinator/newerLocalCopy.ts";
export * from "./coordinator/projectSyncCoordinator.ts";
export type { SyncRecovery } from "./coordinator/repair.ts";
export type * from "./coordinator/syncCloud.ts";
export * from "./network.ts";
export type {
  EntryResolution,
  OutboxDrainWorker,
  ProjectSyncState,
  ProjectSyncStatus,
  SyncConflict,
} from "./outbox/outboxDrainWorker.ts";
export * from "./publication/appliedPublicationResult.ts";
export * from "./publication/publicationAssets.ts";
export * from "./publication/publicationCoordinator.ts";
export * from "./publication/publicationFix.ts";
export * from "./publication/publicationGuidance.ts";
export * from "./publication/publicationIssueTexts.ts";
export type * from "./publication/publicationResult.ts";
export * from "./realtime/realtimeClientHolder.ts";
export type * from "./realtime/realtimeMessages.ts";
export * from "./syncSlice.ts";
