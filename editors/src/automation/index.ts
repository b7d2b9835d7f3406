export { type AutomationPresence, AutomationPresencePip } from "./AutomationPresencePip.tsx";
export { FOLLOWS_LANE } from "./followsLane.ts";
export { AutomationLaneEditor } from "./lane/AutomationLaneEditor.tsx";
export { AUTOMATION_LANE_HEIGHT } from "./lane/laneScale.ts";
export {
  createAutomationLane,
  deleteAutomationLane,
  makeLaneRecordable,
  replaceAutomationLaneTarget,
  setAutomationLaneEnabled,
  submitAutomationOps,
} from "./laneOperations.ts";
export { AddAutomationMenu } from "./menu/AddAutomationMenu.tsx";
export { beginParameterEdit, parameterEditGesture, useParameterEditGesture } from "./parameterEditGesture.ts";
export { automationRecorder } from "./recording/AutomationRecorder.ts";
export {
  automationRecordingSlice,
  automationRecordingStore,
  setAutomationWriteEnabled,
} from "./recording/automationRecordingSlice.ts";
export {
  type AutomationControlBinding,
  createAutomationControlBinding,
  useAutomationControlBinding,
} from "./recording/controlBinding.ts";
export {
  type InstrumentAutomationState,
  resolveInstrumentAutomationState,
} from "./recording/instrumentAutomationState.ts";
export { tellPunchOut } from "./recording/punchOutNotices.ts";
export {
  finishAutomationRecording,
  followTransportForRecording,
  keepRestOfLanes,
  saveRecordedLanes,
  useAutomationTransportRecorder,
} from "./recording/transportRecorder.ts";
export { laneContext, stopWritingTrack } from "./recording/writePasses.ts";
export { sampleAutomationValue } from "./sampleAutomationValue.ts";
export { delayTimeModeFromNumber, delayTimeModeToNumber } from "./targets/automatedValues.ts";
export {
  automationTargetKey,
  effectInstanceAutomationTarget,
  instrumentAutomationTarget,
} from "./targets/automationTargetKey.ts";
export { automationTargetStaticValue } from "./targets/automationTargetStaticValue.ts";
export {
  automationLaneFaderPosition,
  automationLaneValueOr,
  findEffectAutomationLane,
  findInstrumentAutomationLane,
  findLaneForTargetOption,
  isFaderDown,
  isLaneEnabled,
  isLaneHeard,
} from "./targets/findLanes.ts";
export { listAutomationLanes, listMasterAutomationLanes, summarizeAutomationLane } from "./targets/laneListings.ts";
export { type AutomationTargetOption, listAutomationTargets } from "./targets/listAutomationTargets.ts";
export { useUnsavedWarning } from "./useUnsavedWarning.ts";
export { beginValueGesture } from "./valueGesture.ts";
