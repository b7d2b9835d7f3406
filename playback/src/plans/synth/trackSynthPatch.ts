import type { DeepReadonly } from "@corvane/project-ops";
import {
  defaultSynthPatchForPreset,
  isVersionedSynthPatch,
  mergeSynthPatch,
  normalizeSynthPatch,
  type SynthPatch,
  type TrackInstrumentSource,
} from "@corvane/sound-catalog";
import { rememberPerOwner } from "../rememberPerOwner.ts";

export type SynthSource = DeepReadonly<Partial<TrackInstrumentSource>> | null | undefined;
type PresetId = string | null | undefined;

const NO_SOURCE: NonNullable<SynthSource> = Object.freeze({});

/** The patch that a synthesizer's track plays: one of its own, or its preset's with what was turned at it. */
export const resolveTrackSynthPatch = (presetId: PresetId, source: SynthSource): SynthPatch =>
  playedPatch(source ?? NO_SOURCE, presetId);

const playedPatch = rememberPerOwner(
  ({ synthPatch, synthVoice }: NonNullable<SynthSource>, presetId: PresetId): SynthPatch =>
    isVersionedSynthPatch(synthPatch)
      ? normalizeSynthPatch(synthPatch)
      : mergeSynthPatch(defaultSynthPatchForPreset(presetId, synthVoice), synthPatch),
);
