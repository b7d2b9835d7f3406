import { copySynthFactoryPresetPatch, isSynthFactoryPresetId } from "../presets/factoryPresets.ts";
import type { SynthWaveform } from "../synth/model/nameSets.ts";
import type { SynthPatch } from "../synth/model/synthPatch.ts";
import {
  mergeSynthVoiceParams,
  SYNTH_WAVEFORM_VOICE_PARAMS,
  type SynthVoiceParamsUpdate,
} from "../synth/model/voiceParams.ts";
import { synthPatchFromLegacyVoiceParams } from "../synth/patch/legacyVoicePatch.ts";

/**
 * What a track on this preset sounds like before its patch was changed. Older tracks may have changed the voice of a
 * waveform instead: a partial patch lies over that voice, or the first turn of a knob would take it away.
 */
export function defaultSynthPatchForPreset(
  presetId: string | null | undefined,
  synthVoice?: SynthVoiceParamsUpdate,
): SynthPatch {
  if (isSynthFactoryPresetId(presetId)) return copySynthFactoryPresetPatch(presetId);
  const voice = SYNTH_WAVEFORM_VOICE_PARAMS[syntheticWaveformForPreset(presetId)];
  return synthPatchFromLegacyVoiceParams(mergeSynthVoiceParams(voice, synthVoice));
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
