export { type AdoptionSource, onProjectAdoption, type ProjectAdoptionSummary } from "./adoption/adoptionSummary.ts";
export * from "./adoption/adoptTransition.ts";
export * from "./adoption/legacySixEight.ts";
export * from "./adoption/publishProjection.ts";
export * from "./adoption/seedProjection.ts";
export * from "./catalog/catalogClient.ts";
export * from "./catalog/cloudProjectList.ts";
export * from "./catalog/projectListEntry.ts";
export type * from "./changeIntent.ts";
export * from "./commands/clipCommands.ts";
export * from "./commands/previewClipPatch.ts";
export * from "./commands/projectSettingDrafts.ts";
export * from "./commands/queueProjectMetadataUpdate.ts";
export * from "./commands/updateProject.ts";
export * from "./deletionMarks.ts";
export * from "./diagnostics/correlationRegistry.ts";
export * from "./history/historyAvailability.ts";
export * from "./history/historyGesture.ts";
export * from "./history/historyNotice.ts";
export type * from "./history/recordHistoryStep.ts";
export * from "./history/undoHistory.ts";
export * from "./mutations/committedMutation.ts";
export * from "./mutations/mutationErrors.ts";
export * from "./mutations/mutationOutcome.ts";
export * from "./mutations/submitPlannedProjectMutation.ts";
export * from "./mutations/submitProjectMutation.ts";
export * from "./mutations/submitResolvedCommand.ts";
export type * from "./projection/acceptedWorkingState.ts";
export * from "./projection/workingAppView.ts";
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
export * from "./store/localProjectBridge.ts";
export * from "./store/mutationReceipt.ts";
export * from "./store/opQueueEntry.ts";
export * from "./store/opQueueStore.ts";
export * from "./store/workingGenerationConflict.ts";
