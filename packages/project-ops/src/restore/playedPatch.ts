import {
  defaultSynthPatchForPreset,
  isVersionedSynthPatch,
  mergeSynthPatch,
  normalizeSynthPatch,
  type SynthPatch,
} from "@corvane/sound-catalog";
import type { DeviceState } from "../deviceIdentity.ts";

/** The patch that a synthesizer plays: its own, or its preset's with what was turned at it. */
export function playedPatch({ presetId, instrumentId, instrumentSource }: DeviceState): SynthPatch {
  const { synthPatch, synthVoice } = instrumentSource ?? {};
  if (isVersionedSynthPatch(synthPatch)) return normalizeSynthPatch(synthPatch);
  return mergeSynthPatch(defaultSynthPatchForPreset(presetId || instrumentId, synthVoice), synthPatch);
}
