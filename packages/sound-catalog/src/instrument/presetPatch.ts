import { copySynthFactoryPresetPatch, isSynthFactoryPresetId } from "../presets/factoryPresets.ts";
import type { SynthWaveform } from "../synth/model/nameSets.ts";
import type { SynthPatch } from "../synth/model/synthPatch.ts";
import { SYNTH_WAVEFORM_VOICE_PARAMS } from "../synth/model/voiceParams.ts";
import { synthPatchFromLegacyVoiceParams } from "../synth/patch/legacyVoicePatch.ts";

/** What a track on this preset sounds like before anything on it was changed. */
export function defaultSynthPatchForPreset(presetId: string | null | undefined): SynthPatch {
  return isSynthFactoryPresetId(presetId)
    ? copySynthFactoryPresetPatch(presetId)
    : synthPatchFromLegacyVoiceParams(SYNTH_WAVEFORM_VOICE_PARAMS[syntheticWaveformForPreset(presetId)]);
}

/** The waveform that the preset is named for; a sine for every other preset. */
export function syntheticWaveformForPreset(presetId: string | null | undefined): SynthWaveform {
  switch (presetId?.trim()) {
    case "Saw Wave":
    case "Saw":
      return "saw";
    case "Square Wave":
    case "Square":
      return "square";
    case "Triangle Wave":
    case "Triangle":
      return "triangle";
    default:
      return "sine";
  }
}
