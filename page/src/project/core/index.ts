export { type AdoptionSource, onProjectAdoption, type ProjectAdoptionSummary } from "./adoption/adoptionSummary.ts";
export { refreshWorkingProjection } from "./adoption/adoptTransition.ts";
export { startLegacySixEightMigration } from "./adoption/legacySixEight.ts";
export { startOwnNotesMigration } from "./adoption/ownNotesOfTracks.ts";
export { closeProjectProjection } from "./adoption/publishProjection.ts";
export { seedProjectSnapshot } from "./adoption/seedProjection.ts";
export {
  belongsToSignedInUser,
  createLocalProject,
  getCatalogProject,
  listCatalogProjects,
  localProjectLifecycle,
} from "./catalog/catalogClient.ts";
export { type CloudProject, mergeCloudProjectDiscovery } from "./catalog/cloudProjectList.ts";
export type { IntentPatch } from "./changeIntent.ts";
export { clipCreateOp } from "./commands/clipCommands.ts";
export { previewClipPatchFromOps } from "./commands/previewClipPatch.ts";
export {
  commitProjectSettingDraft,
  discardProjectSettingDraft,
  stageProjectSettingDraft,
} from "./commands/projectSettingDrafts.ts";
export { queueProjectMetadataUpdate } from "./commands/queueProjectMetadataUpdate.ts";
export { tellIfUnsaved, tellUnsavedSetting, unsavedChangeText } from "./commands/tellUnsavedSetting.ts";
export { type CorrelationContext, correlationRegistry } from "./diagnostics/correlationRegistry.ts";
export {
  getHistoryAvailability,
  historyScopeMatches,
  onHistoryAvailability,
  useHistoryAvailability,
} from "./history/historyAvailability.ts";
export {
  beginHistoryGesture,
  type HistoryGesture,
  isGestureStanding,
  isNewestGesture,
  isNextToUndo,
} from "./history/historyGesture.ts";
export { type HistoryNotice, onHistoryNotice, postHistoryNotice } from "./history/historyNotice.ts";
export type { HistoryOptions } from "./history/recordHistoryStep.ts";
export { type HistoryPlace, inHistoryPlace, reserveHistoryPlace } from "./history/reserveHistoryPlace.ts";
export { currentHistory, type HistoryLabel, type HistoryScope } from "./history/undoHistory.ts";
export { adoptCommittedMutation, replayProjectMutation } from "./mutations/adoptAppliedMutation.ts";
export { ProjectCommitUnknownError, requireAcceptedChange } from "./mutations/mutationOutcome.ts";
export {
  commitProjectMutation,
  submitPlannedProjectMutation,
  submitProjectOps,
} from "./mutations/submitProjectMutation.ts";
export { changeProjectMeter } from "./mutations/submitResolvedCommand.ts";
export { keepEqual, keepSameMap } from "./projection/keepIdentity.ts";
export { getWorkingAppView } from "./projection/workingAppView.ts";
export {
  acceptedSessionState,
  currentProjectSession,
  endProjectSession,
  isCurrentProjectSession,
  onProjectSessionChange,
  type ProjectSession,
  sessionForProject,
  startProjectSession,
} from "./projectSession.ts";
export {
  getLocalProjectBridge,
  hasLocalProjectBridge,
  type LocalProjectBridge,
  requireLocalProjectBridge,
} from "./store/localProjectBridge.ts";
export { type ProjectMutationReceipt, receiptRevisions } from "./store/mutationReceipt.ts";
export type { OpQueueEntry } from "./store/opQueueEntry.ts";
export {
  initOpQueueStore,
  listOpQueueEntries,
  readProjectConflictContext,
  writeProjectConflictContext,
} from "./store/opQueueStore.ts";
export { WorkingGenerationConflictError } from "./store/workingGenerationConflict.ts";
