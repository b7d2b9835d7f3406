export {
  AUTOMATION_MAX_POINTS_PER_LANE,
  type AutomationLane,
  type AutomationPoint,
  automationCurveSchema,
  automationLaneSchema,
  automationPointSchema,
  parseAutomatableLane,
  parseAutomationLane,
} from "./automation/automationLane.ts";
export {
  AUTOMATION_RECORDING_MODES,
  type AutomationRecordingMode,
  DEFAULT_AUTOMATION_RECORDING_MODE,
} from "./automation/automationRecordingMode.ts";
export {
  type AutomationTarget,
  automationTargetIdentityKey,
  migrateSlotEffectTargetToInstance,
  stableIdSchema,
} from "./automation/automationTarget.ts";
export { clampBoolean, clampNumber } from "./clamp.ts";
export {
  DEFAULT_TRACK_INSERT_ORDER,
  DISABLED_TRACK_EFFECT_KIND_SET,
  disabledTrackEffectKindMessage,
  effectInstanceIdForKind,
  effectKindFromInstanceId,
  enabledTrackEffectKinds,
  FILTER_MODES,
  FILTER_Q_MAX,
  FILTER_Q_MIN,
  type FilterMode,
  isTrackEffectKind,
  isTrackEffectKindEnabled,
  STORED_FILTER_Q,
  TRACK_EFFECT_KINDS,
  type TrackEffectKind,
} from "./effects/effectKinds.ts";
export {
  EFFECT_PRESET_CATALOG,
  EFFECT_PRESET_IDS_BY_KIND,
  effectPresetIdsForKind,
  getEffectPresetParams,
  isEffectPresetId,
  REVERB_PRESETS,
} from "./effects/effectPresets.ts";
export {
  normalizeEffectParams,
  trackEffectKindSchema,
  trackEffectsSchema,
  trackTimeEffectRouteSchema,
} from "./effects/effectSchemas.ts";
export { normalizeInsertOrder, resolveEffectKindAtSlot } from "./effects/insertOrder.ts";
export {
  combineTrackEffectsUpdates,
  type InstalledTrackEffects,
  mergeTrackEffects,
  type TrackEffectsUpdate,
} from "./effects/mergeTrackEffects.ts";
export { DEFAULT_TRACK_EFFECTS, normalizeTrackEffects } from "./effects/normalizeTrackEffects.ts";
export {
  DELAY_SYNC_DIVISIONS,
  type DelayMode,
  type DelaySyncDivision,
  type DelayTimeMode,
  EFFECT_KIND_LABELS,
  type EffectRow,
  type KnobRule,
  TIME_EFFECT_ROUTES,
  type TimeEffectRoute,
  TRACK_EFFECT_FIELDS,
  TRACK_EFFECT_TABLE,
  type TrackEffectKnob,
  type TrackEffectParams,
  type TrackEffects,
} from "./effects/trackEffects.ts";
export { errorMessage } from "./errorMessage.ts";
export type { FieldRule } from "./fieldRules.ts";
export { fieldSchemas } from "./fieldSchemas.ts";
export {
  type GeneratedAssetProvenance,
  type GeneratedAssetProvenanceSource,
  generatedAssetProvenanceSchema,
  generatedAssetProvenanceSourceSchema,
  type RedactedGeneratedAssetProvenance,
  redactedGeneratedAssetProvenanceSchema,
  redactGeneratedAssetProvenance,
} from "./generation/assetProvenance.ts";
export { cutText } from "./generation/cutText.ts";
export { descriptiveGeneratedSampleName } from "./generation/generatedSampleName.ts";
export {
  type SoundGenerationHttpSuccess,
  type SoundGenerationOutput,
  soundGenerationHttpSuccessSchema,
  verifySoundGenerationHttpSuccess,
} from "./generation/generationAnswer.ts";
export { SOUND_GENERATION_BOUNDS, soundGenerationBoundsFor } from "./generation/generationBounds.ts";
export { type SoundGenerationContext, soundGenerationContextSchema } from "./generation/generationContext.ts";
export {
  type SoundGenerationError,
  soundGenerationErrorSchema,
  soundGenerationFailureEnvelopeSchema,
} from "./generation/generationError.ts";
export {
  capabilityIdForSoundGenerationKind,
  profileIdForSoundGenerationKind,
  SOUND_GENERATION_KINDS,
  SOUND_GENERATION_PROFILE_IDS,
  type SoundGenerationKind,
  soundGenerationKindSchema,
} from "./generation/generationKinds.ts";
export {
  type AudioTrackGenerationRequest,
  audioTrackGenerationRequestSchema,
  buildOneShotGenerationRequest,
  DEFAULT_ROOT_MIDI_NOTE,
  loopGenerationRequestSchema,
  type OneShotGenerationRequest,
  oneShotGenerationRequestSchema,
  publicOneShotGenerationRequestSchema,
  SOUND_GENERATION_REQUEST_VERSION,
  sampleGenerationRequestSchema,
} from "./generation/generationRequest.ts";
export { deriveLoopGenerationTiming, SOUND_GENERATION_TARGET_SAMPLE_RATE } from "./generation/loopTiming.ts";
export {
  loopTrustedGeneratedNormalizationSchema,
  oneShotTrustedGeneratedNormalizationSchema,
  sampleTrustedGeneratedNormalizationSchema,
  type TrustedGeneratedNormalization,
  trustedGeneratedNormalizationSchema,
} from "./generation/trustedNormalization.ts";
export { combineTrackInstrumentSourceUpdates } from "./instrument/combineInstrumentSourceUpdates.ts";
export {
  DRUM_KIT_INSTRUMENT_IDS,
  inferDeviceKindFromAssignment,
  isSyntheticPresetId,
} from "./instrument/deviceKind.ts";
export {
  GM_INSTRUMENT_CATEGORIES,
  GM_INSTRUMENT_CATEGORY_LABELS,
  type GmInstrumentCategory,
} from "./instrument/gmInstrumentCategories.ts";
export {
  INSTRUMENT_MACRO_FIELDS,
  INSTRUMENT_MACRO_KEYS,
  type InstrumentMacroKey,
  type InstrumentMacros,
  macrosOfNewInstrument,
} from "./instrument/instrumentMacros.ts";
export { mergeTrackInstrumentSource } from "./instrument/mergeTrackInstrumentSource.ts";
export { defaultSynthPatchForPreset, syntheticWaveformForPreset } from "./instrument/presetPatch.ts";
export {
  DEFAULT_TRACK_INSTRUMENT_SOURCE,
  normalizeTrackInstrumentSource,
  type TrackDrumPad,
  type TrackInstrumentSource,
  type TrackInstrumentSourceUpdate,
  type TrackSamplerSample,
} from "./instrument/trackInstrumentSource.ts";
export { normalizeTrackSynthPatch, type TrackSynthPatch } from "./instrument/trackSynthPatch.ts";
export {
  automationTargetDisplayName,
  automationTargetToSpecId,
  lookupParamSpec,
  type ParamSpecContext,
} from "./params/automationTargetSpec.ts";
export {
  DEVICE_PARAMETER_PATHS,
  isDeviceParameterPath,
  SYNTH_CONTINUOUS_PATHS,
} from "./params/deviceParameterPaths.ts";
export { effectMixParamForRoute, effectParamNames, FX_PARAM_SPECS } from "./params/fxParamSpecs.ts";
export type { DeviceKind, ParamSpec, ParamSpecUnit } from "./params/paramSpec.ts";
export {
  filterParamSpecs,
  getParamSpecById,
  lookupEffectParamSpec,
  lookupInstrumentParamSpec,
  lookupMidiCcParamSpec,
  PARAM_SPEC_ALLOWLIST,
} from "./params/paramSpecAllowlist.ts";
export { AUTOMATION_PARAM_LINKAGE } from "./params/paramSpecLinkage.ts";
export { SYNTH_INSTRUMENT_PARAM_SPECS } from "./params/synthParamSpecs.ts";
export { withEmbeddedSampleOscillatorsDisabled } from "./presets/auditionPatch.ts";
export { decodeBase64, encodeBase64 } from "./presets/base64.ts";
export { USER_PRESET_FILE_EXTENSION, userPresetExportFileName } from "./presets/exportFileName.ts";
export {
  isSynthFactoryPresetCategory,
  SYNTH_FACTORY_PRESET_CATEGORY_LABEL,
  SYNTH_FACTORY_PRESET_CATEGORY_ORDER,
  type SynthFactoryPresetCategory,
} from "./presets/factoryPresetCategories.ts";
export {
  FACTORY_LEAD_BRIGHT,
  SYNTH_FACTORY_BASS_SUB_ID,
  SYNTH_FACTORY_FX_NOISE_ID,
  SYNTH_FACTORY_KEYS_POLY_ID,
  SYNTH_FACTORY_LEAD_DETUNED_ID,
  SYNTH_FACTORY_PAD_WIDE_ID,
  SYNTH_FACTORY_PLUCK_FILTER_ID,
} from "./presets/factoryPresetRecords.ts";
export {
  copySynthFactoryPresetPatch,
  getSynthFactoryPreset,
  isSynthFactoryPresetId,
  SYNTH_FACTORY_PRESET_CATALOG,
} from "./presets/factoryPresets.ts";
export {
  assertUserPresetLibraryPayload,
  copyUserPresetPatch,
  INCOMPLETE_PATCH_MESSAGE,
  prepareLibraryPayloadFromTrackPatch,
  SAMPLE_TOO_LARGE_MESSAGE,
  USER_PRESET_EMBEDDED_CONTENT_HASH_PATTERN,
  USER_PRESET_MAX_EMBEDDED_BYTES,
  type UserPresetLibraryPayload,
  type UserPresetPayloadResult,
} from "./presets/libraryPayload.ts";
export {
  type EmbeddedSampleReference,
  listEmbeddedUserPresetSampleRefs,
  listProjectAssetSampleRefsForEmbed,
  mapSynthPatchSampleRefs,
  type SynthOscillatorName,
  trackPatchHasEmbeddedSampleRef,
} from "./presets/patchSampleRefs.ts";
export { userPresetPatchesEquivalent } from "./presets/presetPatchEquivalence.ts";
export { rewriteEmbeddedToProjectAssets, rewriteProjectAssetsToEmbedded } from "./presets/rewriteSampleRefs.ts";
export {
  isUserPresetId,
  nextUserPresetRevision,
  normalizeUserPresetName,
  parseUserPresetEnvelope,
  USER_PRESET_DEVICE_KIND,
  USER_PRESET_ID_PATTERN,
  USER_PRESET_INITIAL_REVISION,
  USER_PRESET_NAME_MAX_LENGTH,
  USER_PRESET_SCHEMA_VERSION,
  type UserPresetEnvelope,
  type UserPresetLineage,
} from "./presets/userPresetEnvelope.ts";
export { UserPresetError, type UserPresetErrorCode } from "./presets/userPresetError.ts";
export {
  parseRavoPresetFile,
  serializeRavoPresetFile,
  USER_PRESET_FILE_FORMAT,
  USER_PRESET_FILE_FORMAT_VERSION,
} from "./presets/userPresetFile.ts";
export { deepFreeze, isRecord } from "./record.ts";
export {
  getSynthCuratedSource,
  isKnownSynthOscillatorSampleId,
  SYNTH_CURATED_SOURCE_CATALOG,
  SYNTH_OSCILLATOR_SAMPLE_IDS,
  type SynthCuratedSource,
} from "./synth/model/curatedSamples.ts";
export { DRUM_KIT_SAMPLE_FILES } from "./synth/model/drumKitSampleFiles.ts";
export {
  DEFAULT_SYNTH_GENERIC_ENVELOPE,
  SYNTH_FILTER_ENVELOPE_FIELDS,
  type SynthEnvelope,
  type SynthGenericEnvelope,
} from "./synth/model/envelopes.ts";
export type { SynthLfoParams } from "./synth/model/lfo.ts";
export { SYNTH_MOD_DESTINATIONS, type SynthModDestination } from "./synth/model/modDestinations.ts";
export {
  DESTINATION_INPUTS,
  SYNTH_MOD_DESTINATION_IDS,
  type SynthModDestinationId,
  type SynthModulatedPath,
} from "./synth/model/modDestinationTable.ts";
export { diffSynthModMatrix } from "./synth/model/modMatrix.ts";
export {
  isSynthModRoutePair,
  SYNTH_MOD_ROUTE_CAPACITY,
  SYNTH_MOD_SOURCE_IDS,
  type SynthModRoute,
  type SynthModSlot,
  type SynthModSourceId,
} from "./synth/model/modRoute.ts";
export { routeDependencyFixUpdate, routeDependencyIssues } from "./synth/model/modRouteDependencies.ts";
export { synthModMatrixSummary } from "./synth/model/modSummary.ts";
export { SYNTH_LFO_WAVEFORMS, type SynthWaveform } from "./synth/model/nameSets.ts";
export {
  defaultOscillatorParams,
  type SynthOscillatorParams,
  type SynthOscillatorSampleSource,
  type SynthOscillatorSource,
} from "./synth/model/oscillator.ts";
export { type ProjectAssetReference, projectAssetReferenceSchema } from "./synth/model/projectAssetReference.ts";
export { normalizeSynthSampleDisplayName, SYNTH_SAMPLE_DISPLAY_NAME_MAX } from "./synth/model/sampleDisplayName.ts";
export {
  curatedSynthSampleReference,
  type SynthSampleReference,
  synthSampleReferenceKey,
} from "./synth/model/sampleReference.ts";
export {
  SYNTH_AMP_ENVELOPE_FIELDS,
  SYNTH_FIELD_BY_PATH,
  type SynthFieldPath,
  type SynthParamPath,
} from "./synth/model/synthFields.ts";
export { DEFAULT_SYNTH_PATCH, type SynthFilterParams, type SynthPatch } from "./synth/model/synthPatch.ts";
export type {
  SynthOscillatorSourceUpdate,
  SynthOscillatorUpdate,
  SynthPatchUpdate,
} from "./synth/model/synthPatchUpdate.ts";
export {
  mergeSynthVoiceParams,
  normalizeSynthVoiceParamsUpdate,
  SYNTH_VOICE_FIELDS,
  SYNTH_WAVEFORM_VOICE_PARAMS,
  type SynthVoiceParams,
  type SynthVoiceParamsUpdate,
} from "./synth/model/voiceParams.ts";
export {
  clampWaveformPosition,
  magnetizeAndSnapWaveformPosition,
  nearestSynthWaveform,
  SYNTH_WAVEFORM_ANCHOR_POSITIONS,
  SYNTH_WAVEFORM_FINE_KEY_STEP,
  SYNTH_WAVEFORM_KEY_STEP,
  SYNTH_WAVEFORM_SNAP_TOLERANCE,
  snapWaveformPosition,
} from "./synth/model/waveformPosition.ts";
export { mergeSynthPatch } from "./synth/patch/mergeSynthPatch.ts";
export { normalizeSynthOscillatorParams } from "./synth/patch/normalizeOscillator.ts";
export { normalizeOscillatorSource } from "./synth/patch/normalizeOscillatorSource.ts";
export { normalizeSynthPatch } from "./synth/patch/normalizeSynthPatch.ts";
export { pickDefined } from "./synth/patch/pickDefined.ts";
export { SYNTH_PATCH_EQUIVALENCE_EPSILON, synthPatchesEquivalent } from "./synth/patch/synthPatchesEquivalent.ts";
export {
  isCanonicalSynthPatch,
  isCompleteSynthPatchDocument,
  isVersionedSynthPatch,
} from "./synth/patch/synthPatchGuards.ts";
export {
  SYNTH_PATCH_UPDATE_TOP_LEVEL_KEYS,
  synthPatchUpdateInputSchema,
  synthPatchUpdateSchema,
} from "./synth/patch/synthPatchUpdateSchema.ts";
export { unknownSynthOscillatorSampleIds } from "./synth/patch/unknownSampleIds.ts";
export { textLength } from "./textLength.ts";
export { isFiniteNumber, isNonEmptyText, isOneOf } from "./values.ts";
export { isInUse, whenFree } from "./whenFree.ts";
