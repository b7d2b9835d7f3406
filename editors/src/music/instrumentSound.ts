/*
 * Tells whether a track's instrument still matches its preset, and builds the sound that a preset
 * begins with. For a synth, both jobs tell three kinds of preset apart in the same order: the
 * user's own, the factory's, which have a patch, and the remaining ids, which stand for a waveform
 * and its voice. Numbers are compared with a tolerance, so a tiny rounding difference is no
 * change.
 */
import { resolveTrackSynthPatch } from "@corvane/playback/plans";
import {
  copySynthFactoryPresetPatch,
  DEFAULT_TRACK_INSTRUMENT_SOURCE,
  type DeviceKind,
  defaultSynthPatchForPreset,
  isSynthFactoryPresetId,
  isUserPresetId,
  mergeSynthVoiceParams,
  SYNTH_PATCH_EQUIVALENCE_EPSILON,
  SYNTH_WAVEFORM_VOICE_PARAMS,
  type SynthPatch,
  type SynthVoiceParams,
  syntheticWaveformForPreset,
  synthPatchesEquivalent,
  type TrackInstrumentSource,
  type TrackInstrumentSourceUpdate,
  UserPresetError,
  userPresetPatchesEquivalent,
} from "@corvane/sound-catalog";

export interface InstrumentSound {
  readonly deviceKind: DeviceKind;
  readonly presetId: string;
  readonly instrumentSource: TrackInstrumentSource;
  /** The user preset as it was when it was loaded. */
  readonly baselinePatch?: SynthPatch | null;
}

/** Whether a track's instrument no longer sounds as its preset does. */
export function isInstrumentSourceModified(sound: InstrumentSound): boolean {
  const { deviceKind, presetId, instrumentSource, baselinePatch } = sound;
  if (deviceKind !== "synth") {
    // For other devices these five values alone decide: a difference in another field of the
    // source goes unnoticed.
    const macros = ["levelDb", "tone", "attack", "release", "dynamics"] as const;
    return !macros.every((macro) => isClose(instrumentSource[macro], DEFAULT_TRACK_INSTRUMENT_SOURCE[macro]));
  }
  const playedPatch = resolveTrackSynthPatch(presetId, instrumentSource);
  // Without a baseline there is nothing to compare with, and the sound counts as modified.
  if (isUserPresetId(presetId)) return !baselinePatch || !userPresetPatchesEquivalent(playedPatch, baselinePatch);
  if (!synthPatchesEquivalent(playedPatch, defaultSynthPatchForPreset(presetId))) return true;
  if (isSynthFactoryPresetId(presetId)) return false;
  // Equal patches aren't enough for a waveform preset: a patch in the source can hide a voice that
  // was changed. With the preset's own patch and a voice whose gain differs, the result is still
  // true.
  const voice = SYNTH_WAVEFORM_VOICE_PARAMS[syntheticWaveformForPreset(presetId)];
  return !isSameVoice(mergeSynthVoiceParams(voice, instrumentSource.synthVoice), voice);
}

function isSameVoice(a: SynthVoiceParams, b: SynthVoiceParams): boolean {
  return (
    a.waveform === b.waveform &&
    a.filterEnabled === b.filterEnabled &&
    a.filterMode === b.filterMode &&
    isClose(a.filterCutoffHz, b.filterCutoffHz) &&
    isClose(a.filterQ, b.filterQ) &&
    isClose(a.gain, b.gain) &&
    areFieldsClose(a.ampEnvelope, b.ampEnvelope) &&
    areFieldsClose(a.filterEnvelope, b.filterEnvelope)
  );
}

const isClose = (a: number, b: number) => Math.abs(a - b) <= SYNTH_PATCH_EQUIVALENCE_EPSILON;

/**
 * The fields of b decide: one that only a has is ignored, while one that a lacks gives NaN, which
 * is never close. The casts rely on the fields being numbers.
 */
const areFieldsClose = <Fields extends object>(a: Fields, b: Fields) =>
  (Object.keys(b) as (keyof Fields)[]).every((field) => isClose(a[field] as number, b[field] as number));

/** The sound with which a preset begins. */
export function defaultInstrumentSource(deviceKind: DeviceKind, presetId: string): TrackInstrumentSourceUpdate {
  // This is the shared constant itself and not a copy, so callers must not change it.
  if (deviceKind !== "synth") return DEFAULT_TRACK_INSTRUMENT_SOURCE;
  // A user preset's patch can't be had from its id here, so this throws rather than pass off
  // another sound as the preset.
  if (isUserPresetId(presetId)) throw new UserPresetError("NOT_FOUND", `Unknown user preset: ${presetId}`);
  // Each branch fills one of patch and voice and sets the other to null, so that a voice can't
  // linger behind a patch.
  return isSynthFactoryPresetId(presetId)
    ? { ...DEFAULT_TRACK_INSTRUMENT_SOURCE, synthPatch: copySynthFactoryPresetPatch(presetId), synthVoice: null }
    : {
        ...DEFAULT_TRACK_INSTRUMENT_SOURCE,
        synthPatch: null,
        synthVoice: SYNTH_WAVEFORM_VOICE_PARAMS[syntheticWaveformForPreset(presetId)],
      };
}

/** What a synthesizer's reset loads. */
export function initSynthSound() {
  const presetId = "Sine Wave";
  const deviceKind = "synth" as const;
  return { presetId, deviceKind, instrumentSource: defaultInstrumentSource(deviceKind, presetId) };
}
