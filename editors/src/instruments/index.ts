export type { ChangeSound, ChosenSound } from "./device/chosenSound.ts";
export { persistDeviceEdit } from "./device/persistDeviceEdit.ts";
export { TrackDeviceEditProvider } from "./device/TrackDeviceEditProvider.tsx";
export type { BindInstrumentAutomation, InstrumentParameterAutomation } from "./device/useAutomatedControl.ts";
export { drumPadGridSlice, drumPadGridStore } from "./drums/drumPadGridSlice.ts";
export { createRowWheel, snapWindowStart, windowRows, windowStartShowing } from "./drums/drumPadWindow.ts";
export { skippedPadFilesMessage } from "./drums/loadSamplesOntoDrumPads.ts";
export { adsrAfterKey, startAdsrDrag } from "./graphs/adsrEdits.ts";
export { adsrGraphGeometry, adsrLivePoint } from "./graphs/adsrGeometry.ts";
export { filterPointAfterKey } from "./graphs/FilterXyPad.tsx";
export { canAuditionOption } from "./library/audition/auditionRules.ts";
export {
  BASIC_SYNTH_OPTIONS,
  groupByDeviceKind,
  groupByFamily,
  toInstrumentOption,
} from "./library/catalog/instrumentOptions.ts";
export { confirmInstrumentRemoval } from "./library/confirmInstrumentRemoval.ts";
export { adviceForDownloads, downloadOrTell } from "./library/downloadOrTell.ts";
export { removeOrTell } from "./library/removeOrTell.ts";
export { formatPresetLabel, isPresetAllowed, normalizePresetKey, presetKind } from "./library/resolve/presetNames.ts";
export {
  listInstrumentPresets,
  type ResolvedPreset,
  resolveInstrumentPreset,
} from "./library/resolve/resolveInstrumentPreset.ts";
export { unknownInstrumentMessage } from "./library/resolve/suggestPresets.ts";
export { InstrumentSelector } from "./library/selector/InstrumentSelector.tsx";
export { orderSynthOptions, stepOptionIndex } from "./library/selector/optionLists.ts";
export {
  instrumentOptionElementId,
  presetLabel,
  reconcilePendingSelection,
  type SelectionOwner,
  selectedInstrumentLabel,
} from "./library/selector/shownSelection.ts";
export { applyUserPresetToTrack } from "./library/userPresets/applyUserPresetToTrack.ts";
export {
  deleteUserPreset,
  duplicateUserPreset,
  getUserPreset,
  overwriteUserPreset,
  renameUserPreset,
  saveUserPreset,
  type UserPresetSaveInput,
} from "./library/userPresets/userPresetClient.ts";
export {
  readUserPresetLibrary,
  refreshUserPresetLibrary,
  subscribeUserPresetLibrary,
} from "./library/userPresets/userPresetLibrary.ts";
export { listUserPresets, type UserPresetResult } from "./library/userPresets/userPresetRequests.ts";
export { userPresetLineage } from "./library/userPresets/userPresetSaving.ts";
export { userPresetOption, useUserPresetLibrary } from "./library/userPresets/useUserPresetLibrary.ts";
export {
  loadSampleIntoOscillator,
  projectAssetSampleSource,
  sampleChoiceOptions,
  sampleSourceLabel,
} from "./previews/sampleSources.ts";
export { reducePeaks, SYNTHETIC_PREVIEW_PEAKS } from "./previews/sourcePeaks.ts";
export { assetPreview } from "./previews/sourceWaveforms.ts";
export { samplerKnobDescriptors, samplerKnobEdit, samplerKnobText } from "./sampler/samplerKnobs.ts";
export { INSTRUMENT_SAMPLE_TARGETS } from "./sampleTargets.ts";
export { InstrumentSourcePanel } from "./source/InstrumentSourcePanel.tsx";
export { MissingProjectSamplersPrompt } from "./source/MissingProjectSamplersPrompt.tsx";
