export {
  areAudioClipsAdjacent,
  isValidAudioCrossfade,
  maximumCenteredCrossfadeSeconds,
  retimeAudioClipToTempo,
} from "./audioClip.ts";
export {
  audioClipUpdateOps,
  buildAudioClipFadeOps,
  buildAudioClipGainOps,
  buildAudioClipResetSourceOps,
  buildAudioClipReverseOps,
  normalizeAudioClipGain,
  requireEditableAudioClip,
  setAudioClipCrossfade,
} from "./audioClipEdits.ts";
export {
  AUDIO_CLIP_BEAT_EPSILON,
  AUDIO_CLIP_GAIN_MAX_DB,
  AUDIO_CLIP_GAIN_MIN_DB,
  AUDIO_CLIP_TIME_EPSILON_SECONDS,
  type AudioClipStateV1,
  audioClipStateV1Schema,
  cloneAudioStateWithoutCrossfade,
  sourceWindowEnd,
  withFittingFades,
} from "./audioClipState.ts";
export {
  audioSourceHandles,
  audioStateFromLegacyWindow,
  clampAudioClipState,
  clampAudioGainDb,
  createAudioClipState,
  knownDuration,
  migrateLegacyAudioClipState,
  rescaleAudioWindowForTempo,
} from "./audioSourceWindow.ts";
export {
  audioBeatsToSeconds,
  audioWindowLengthBeats,
  finiteOr,
  normalizeAudioProjectTempo,
  type ProjectTempo,
  secondsToAudioBeats,
} from "./audioTime.ts";
export { sortAutomationPoints } from "./automationOps.ts";
export { automationTargetKey, findLaneByTarget, hasAutomationTarget, withLastingTarget } from "./automationTargets.ts";
export { carryChange } from "./carryChange.ts";
export { carryOrder } from "./carryOrder.ts";
export { buildClearSpanOps, type ClearSpanOptions } from "./clearSpan.ts";
export { barsUntil, fitClipLengthToNotes, isClipCropped, type NoteSpan } from "./clipLengthFit.ts";
export { assertClipHasRoom, clipsOverlap, MIN_CLIP_LENGTH_BEATS } from "./clipRules.ts";
export {
  type AudioGeneration,
  audioGeneration,
  ClockError,
  type ConfirmedRevision,
  confirmedRevision,
  decodeConfirmedRevision,
  decodeEntityVersion,
  decodeWorkingGeneration,
  type EntityVersion,
  entityVersion,
  INITIAL_WORKING_GENERATION,
  isClockValue,
  nextAudioGeneration,
  nextEntityVersion,
  nextWorkingGeneration,
  requireConfirmedRevision,
  requireEntityVersion,
  requireWorkingGeneration,
  type WorkingGeneration,
  workingGeneration,
  ZERO_AUDIO_GENERATION,
  ZERO_CONFIRMED_REVISION,
  ZERO_WORKING_GENERATION,
} from "./clocks.ts";
export { mergeCoalescedOperations } from "./coalescing.ts";
export { collator } from "./collation.ts";
export {
  type DeviceIdentity,
  type DeviceState,
  effectiveTrackDeviceKind,
  hasSameSound,
  isSameDevice,
} from "./deviceIdentity.ts";
export { assertPatchMatchesDeviceKind, assertPathsMatchDeviceKind } from "./deviceParams.ts";
export {
  checkDisplayNameAvailable,
  firstAvailableDisplayName,
  nextCopyDisplayName,
  normalizeDisplayName,
  resolveClipByName,
  resolveTrackByName,
  trackNames,
  unwrapNameResolution,
} from "./displayNames.ts";
export { resolveEffectKind } from "./effectOps.ts";
export { currentInsertOrder } from "./effectTrackProjection.ts";
export { applyProjectOperations, type ProjectMutationResult } from "./engine.ts";
export { ProjectOpError } from "./errors.ts";
export { materializeGeneratedIds, trackCreateSeedsInitialClip } from "./generatedIds.ts";
export {
  type AffectedEntityIds,
  affectedEntityIds,
  buildGuardedProjectInverse,
  type EntitySnapshots,
  type GuardedProjectInverse,
} from "./guardedInverse.ts";
export { findGuardedInverseConflicts, type GuardedInverseConflict } from "./guardedInverseConflicts.ts";
export {
  assertExpectedVersion,
  contentKey,
  guardOf,
  stableStringify,
  withGuardVersion,
  withLatestGuard,
  withMovedGuard,
  withoutGuardVersion,
  withRetimedGuard,
  withSameTrackGuard,
} from "./guards.ts";
export { buildHistoryStepBasis, type HistoryMeter, type HistoryStepBasis, swapStepSides } from "./historyStep.ts";
export { clientOpIdSchema, uuidSchema } from "./identifiers.ts";
export { macrosOf, withMacros } from "./instrumentMacros.ts";
export { exists, isDeletion, partsWithoutMissingTargets, withoutMissingTargets } from "./missingTargets.ts";
export { buildNormalizedProjectChanges, type NormalizedChange } from "./normalizedChanges.ts";
export { findEnumDrift, knownOrAbsent } from "./openEnum.ts";
export type { OperationOf, ProjectOperation } from "./operationForms.ts";
export {
  createdIds,
  locallyCreatedIds,
  type OperationTargetKind,
  TARGET_KIND_ORDER,
  targetsOf,
} from "./operationTargets.ts";
export {
  discoverProjectAssets,
  discoverTrackInstrumentAssets,
  extractProjectAssetIdsFromOperations,
  type ProjectAssetUsage,
  parseProjectAssetReferences,
  usedProjectAssets,
} from "./projectAssetTraversal.ts";
export {
  buildProjectProjectionPatch,
  computeWorkingSnapshotChange,
  EMPTY_PROJECT_PROJECTION_CHANGE,
  indexById,
  laneIdsByTrack,
  type ProjectProjectionChange,
  type ProjectProjectionPatch,
  projectionChangeFromMutation,
  selectById,
} from "./projection.ts";
export {
  clampLoopRange,
  clampMasterVolumeDb,
  type LoopRange,
  loopRangeUpdate,
  masterVolumeDbToGain,
} from "./projectSettings.ts";
export { type RebaseOutcome, rebasePendingEntries } from "./rebase.ts";
export { buildEngineProjectSnapshot, type ProjectEntityLists } from "./recordConversions.ts";
export { CLIP_FIELDS } from "./recordFields/clipFields.ts";
export { contentOf } from "./recordFields/fieldTable.ts";
export { LANE_CONTENT } from "./recordFields/laneFields.ts";
export { PROJECT_FIELDS } from "./recordFields/projectFields.ts";
export { TRACK_FIELDS } from "./recordFields/trackFields.ts";
export type {
  AutomationLaneRecord,
  ClipRecord,
  DeepReadonly,
  EngineProjectSnapshot,
  ProjectMetadataRecord,
  ProvisionalPreview,
  TrackInstrumentSettings,
  TrackKind,
  TrackRecord,
} from "./records.ts";
export { type MissingFromCloud, missingCount, missingFromCloud, recreateMissingOps } from "./reseed.ts";
export { carrySound, playsSame } from "./restore/carrySound.ts";
export { buildClipRestoreOps } from "./restore/clipRestoreOps.ts";
export {
  guardedClipFields,
  guardedLane,
  guardedProjectMetadata,
  guardedTrackFields,
} from "./restore/comparableEntities.ts";
export { buildDeviceDeltaOps } from "./restore/deviceRestoreOps.ts";
export { type InstalledEffects, readEffects } from "./restore/effectReading.ts";
export { clipsCollide, orderIntoFreeSlots } from "./restore/freeSlots.ts";
export { operationRefusal } from "./restore/refusals.ts";
export { withSoundingLength } from "./restore/restoreClips.ts";
export { type KeptEntity, restoreEntities } from "./restore/restoreEntities.ts";
export {
  areAtSlowestTempo,
  atSlowestTempo,
  backToTempo,
  canPassSlowestTempo,
  SLOWEST_TEMPO,
} from "./restore/slowestTempo.ts";
export { trackAfter } from "./restore/trackAfter.ts";
export { buildTrackBesideOps, buildTrackCreateOps } from "./restore/trackCreateOps.ts";
export { buildTrackRestoreOps } from "./restore/trackRestoreOps.ts";
export { sameAsset } from "./sameAsset.ts";
export { applyProjectOpsRequestSchema, projectOperationSchema, validateOps } from "./schema.ts";
export { type SharedSettings, settingsWrittenBy, sharedSettingsOf } from "./sharedSettings.ts";
export { snapshotsEquivalent, workingContentEquivalent } from "./snapshotEquivalence.ts";
export {
  automationLaneWireSchema,
  chatRecordWireSchema,
  clipRecordWireSchema,
  engineProjectSnapshotWireSchema,
  isShallowEngineProjectSnapshot,
  type ProjectSyncEvent,
  projectMetadataRecordWireSchema,
  projectOperationWireSchema,
  projectSyncEventWireSchema,
  trackRecordWireSchema,
} from "./sync.ts";
export { applyWithFreeNames } from "./takenNames.ts";
export { deviceChangeOrphansAutomationTarget } from "./trackAutomation.ts";
export { requireTrack } from "./trackChange.ts";
export { DEFAULT_INSTRUMENT, playedInstrument, withTrackDefaults } from "./trackDefaults.ts";
export { isAudioTrack } from "./trackKind.ts";
export { valuesEqual } from "./valueEqual.ts";
export {
  type ClipWindow,
  type KeepRange,
  rangeOf,
  rangesBesideLater,
  sliceWindow,
  splitWindow,
} from "./windowEdits.ts";
export { trimAudioWindowEnd, trimAudioWindowStart, trimClipEndToBeat, trimClipStartToBeat } from "./windowTrims.ts";
export { appendUnique, ensureAutomationLanes, findAutomationLane, findClip, findTrack } from "./workingSnapshot.ts";
