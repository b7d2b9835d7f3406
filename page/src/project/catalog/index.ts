export * from "./assetTransfers.ts";
export { type CloudDeleteSummary, needsCloudDelete } from "./cloudDeletes.ts";
export * from "./pendingNotices.ts";
export * from "./projectChats.ts";
export * from "./projectCreation.ts";
export {
  type ProjectLifecycleHooks,
  type ProjectOpening,
  registerProjectLifecycleHooks,
} from "./projectLifecycleHooks.ts";
export { isUnpublishedLifecycle } from "./projectList.ts";
export * from "./projectSlice.ts";
export type * from "./projectState.ts";
export * from "./SyncConflictRecoveryDialog.tsx";
export * from "./syncStatus.ts";
