/*
 * Lays a partial update over a patch one section at a time, then sends the result through the full
 * normalisation, which is where values are checked and limited. Sections that hold an envelope are
 * merged two levels deep, oscillators have a merge of their own, and an LFO can also be merged
 * alone.
 */
import type { SynthLfoParams } from "../model/lfo.ts";
import { applySynthModMatrixUpdate } from "../model/modMatrix.ts";
import type { SynthPatch } from "../model/synthPatch.ts";
import type { SynthPatchUpdate } from "../model/synthPatchUpdate.ts";
import { mergeSynthOscillatorParams } from "./mergeOscillator.ts";
import { normalizeSynthLfoParams } from "./normalizeLfo.ts";
import { normalizeSynthPatch } from "./normalizeSynthPatch.ts";
import { pickDefined } from "./pickDefined.ts";
import type { LegacySynthPatch } from "./synthPatchGuards.ts";

/** The whole patch after the update. */
export function mergeSynthPatch(base: SynthPatch | LegacySynthPatch, update?: SynthPatchUpdate | null): SynthPatch {
  if (!update) return normalizeSynthPatch(base);
  // The section lines must follow both spreads. Otherwise an update of { filter: { q: 2 } } would
  // replace the whole filter and lose the cutoff of the base.
  return normalizeSynthPatch({
    ...base,
    ...pickDefined(update),
    oscA: mergeSynthOscillatorParams(base.oscA, update.oscA),
    oscB: mergeSynthOscillatorParams(base.oscB, update.oscB),
    sub: overlay(base.sub, update.sub),
    noise: overlay(base.noise, update.noise),
    filter: overlay(base.filter, update.filter),
    amp: overlayWithEnvelope(base.amp, update.amp),
    env2: overlayWithEnvelope(base.env2, update.env2),
    env3: overlayWithEnvelope(base.env3, update.env3),
    lfo1: overlay(base.lfo1, update.lfo1),
    lfo2: overlay(base.lfo2, update.lfo2),
    modMatrix: Array.isArray(update.modMatrix)
      ? applySynthModMatrixUpdate(base.modMatrix, update.modMatrix)
      : base.modMatrix,
  });
}

export function mergeSynthLfoParams(base: SynthLfoParams, update?: Partial<SynthLfoParams> | null): SynthLfoParams {
  // The base is also the fallback, so a syncDivision in the update that is no string gives back
  // the one the LFO had.
  return update ? normalizeSynthLfoParams(overlay(base, update), base) : normalizeSynthLfoParams(base);
}

function overlay(base: object, update: object | null | undefined): object {
  // An undefined value in the update leaves the base as it is, while null overwrites it and is
  // settled by the normalisation.
  return { ...base, ...pickDefined(update ?? {}) };
}

function overlayWithEnvelope(
  base: { readonly envelope: object },
  update: { readonly envelope?: object } | null | undefined,
): object {
  // Without this second overlay, an update of one envelope stage would drop the others.
  return { ...overlay(base, update), envelope: overlay(base.envelope, update?.envelope) };
}
