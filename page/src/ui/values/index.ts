export { useAnchoredPopupPosition } from "./anchoredPopup.ts";
export { centerCursorOnControl } from "./centerCursorOnControl.ts";
export { clamp01 } from "./clamp01.ts";
export {
  ATTACK_SCALE,
  type ControlScale,
  CUTOFF_SCALE,
  cutoffFromPosition,
  cutoffToPosition,
  DECAY_SCALE,
  DISPLAY_FREQUENCY_GRID,
  displayFrequencyFromPosition,
  displayFrequencyToPosition,
  ENVELOPE_MAX_MS,
  type EnvelopeStage,
  envelopeFractionFromPosition,
  envelopeTimeToPosition,
  FILTER_CUTOFF_MAX_HZ,
  FILTER_CUTOFF_MIN_HZ,
  filterPadPoint,
  RELEASE_SCALE,
  resonanceFromPosition,
  resonanceToPosition,
} from "./curves/controlScale.ts";
export { FILTER_RESPONSE_VIEW, filterResponseCurvePoints, filterResponseDb } from "./curves/filterResponse.ts";
export { formatEnvelopeTime, formatFrequency, formatMilliseconds } from "./curves/formatValue.ts";
export {
  clampModDepth,
  hasActiveModRoutes,
  isModulationActive,
  MOD_MATRIX_SOURCES,
  type ModMatrixRow,
  modMatrixRows,
  modRouteDepth,
  removeModRoute,
  revealRowOffset,
  setModRouteDepth,
  touchedModTarget,
} from "./curves/modMatrixModel.ts";
export { DetailEmptyState, DetailEmptyTabState } from "./DetailEmptyState.tsx";
export {
  DEVICE_CARD_HEIGHT,
  DEVICE_CARD_WIDTH,
  deviceCardOpacity,
  EFFECT_PRESET_MENU_WIDTH,
  knobToLevelDb,
  levelDbToKnob,
} from "./deviceCard.ts";
export { type EditGesture, EditGestureContext, useDeviceEditGesture } from "./editGesture.ts";
export { createFrameCoalescer } from "./frameCoalescer.ts";
export {
  InspectorActionButton,
  type InspectorActionButtonProps,
  InspectorField,
  InspectorHeaderAction,
  InspectorSection,
  InspectorSelectField,
  SegmentedGroup,
} from "./inspector.tsx";
export { ControlBar, ControlCell, ModuleSurface } from "./layout.tsx";
export { ModMatrixCell } from "./ModMatrixCell.tsx";
export { ModMeter } from "./ModMeter.tsx";
export { ParamValueControl, type ParamValueControlProps } from "./ParamValueControl.tsx";
export { RackDropdown, type RackDropdownProps } from "./RackDropdown.tsx";
export { ScrubValueField, type ScrubValueFieldProps } from "./ScrubValueField.tsx";
export { LevelSwitch, OscillatorSwitch, PowerToggle, SegmentedTabs } from "./switches.tsx";
export { NUMBER_FIELD, readTypedNumber, stepsNumber } from "./typedNumber.ts";
export { useLatest } from "./useLatest.ts";
export { useSelectOnEntry } from "./useSelectOnEntry.ts";
export { SampleThumbnail, SampleWell } from "./waveform/SampleWell.tsx";
export { WaveformIcon } from "./waveform/WaveformIcon.tsx";
export { WaveformMorphControl } from "./waveform/WaveformMorphControl.tsx";
export { createWheelSwipes, currentWheelSwipe, type WheelSwipe } from "./wheelSwipe.ts";
