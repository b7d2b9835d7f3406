import { trackPatchHasEmbeddedSampleRef } from "../presets/patchSampleRefs.ts";
import { EMBEDDED_REF_ON_TRACK_MESSAGE, UserPresetError } from "../presets/userPresetError.ts";
import type { SynthPatch } from "../synth/model/synthPatch.ts";
import type { SynthPatchUpdate } from "../synth/model/synthPatchUpdate.ts";
import { normalizeSynthPatch } from "../synth/patch/normalizeSynthPatch.ts";
import { normalizeSynthPatchUpdate } from "../synth/patch/normalizeSynthPatchUpdate.ts";
import { isVersionedSynthPatch } from "../synth/patch/synthPatchGuards.ts";

/** What a track keeps of its sound: a whole patch in place of its preset's, or changes that are laid over it. */
export type TrackSynthPatch = SynthPatch | SynthPatchUpdate;

export function normalizePersistedSynthPatch(raw: unknown): TrackSynthPatch {
  return isVersionedSynthPatch(raw) ? normalizeTrackSynthPatch(raw) : normalizeSynthPatchUpdate(raw);
}

/** Throws for a patch with a sample that only the preset library holds: the project couldn't play it. */
export function normalizeTrackSynthPatch(raw: unknown): SynthPatch {
  const patch = normalizeSynthPatch(raw);
  if (trackPatchHasEmbeddedSampleRef(patch)) {
    throw new UserPresetError("EMBEDDED_REF_ON_TRACK", EMBEDDED_REF_ON_TRACK_MESSAGE);
  }
  return patch;
}
