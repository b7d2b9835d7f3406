export {
  createAssetTransferRefresher,
  loadAssetSyncSummary,
  resumePublicationOnUploads,
  subscribeAssetTransfers,
  summarizeAssetTransfers,
} from "./assetTransfers.ts";
export { type CloudDeleteSummary, needsCloudDelete } from "./cloudDeletes.ts";
export { openOrTell } from "./openOrTell.ts";
export {
  chatSyncPendingNotice,
  cloudDeletePendingNotice,
  type PendingNotice,
  retryDeadOperations,
} from "./pendingNotices.ts";
export { type ProjectChat, type ProjectChats, projectChats, projectChatsPort } from "./projectChats.ts";
export {
  type ChatProjectAnswer,
  type CreateAndOpenNewProject,
  chatProjectHost,
  type NavigateToProject,
  type NewProjectNameAnswer,
  type NewProjectNameRequest,
  newProjectNameHost,
  ProjectCreationContext,
  type ProjectCreationOptions,
  useCreateAndOpenNewProject,
} from "./projectCreation.ts";
export {
  type ProjectLifecycleHooks,
  type ProjectOpening,
  registerProjectLifecycleHooks,
} from "./projectLifecycleHooks.ts";
export { isUnpublishedLifecycle } from "./projectList.ts";
export { projectSlice, projectStore } from "./projectSlice.ts";
export type { ProjectItem } from "./projectState.ts";
export { SyncConflictRecoveryDialog } from "./SyncConflictRecoveryDialog.tsx";
export {
  getSyncStatusBadge,
  getSyncStatusPresentation,
  type SyncChipMode,
  type SyncStatusPresentation,
  syncChipMode,
} from "./syncStatus.ts";
export { listUnsentProjects } from "./unsentProjects.ts";
