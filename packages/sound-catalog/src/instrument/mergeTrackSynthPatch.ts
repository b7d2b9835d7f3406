import { combineSynthModMatrixUpdates } from "../synth/model/modMatrix.ts";
import { withModRouteDependenciesEnabled } from "../synth/model/modRouteDependencies.ts";
import { DEFAULT_SYNTH_PATCH, type SynthPatch } from "../synth/model/synthPatch.ts";
import type { SynthPatchUpdate } from "../synth/model/synthPatchUpdate.ts";
import { mergeSynthOscillatorParams } from "../synth/patch/mergeOscillator.ts";
import { mergeSynthLfoParams, mergeSynthPatch } from "../synth/patch/mergeSynthPatch.ts";
import { normalizeSynthLfoParams } from "../synth/patch/normalizeLfo.ts";
import { normalizeSynthOscillatorParams } from "../synth/patch/normalizeOscillator.ts";
import { normalizeSynthPatch } from "../synth/patch/normalizeSynthPatch.ts";
import { normalizeSynthPatchUpdate } from "../synth/patch/normalizeSynthPatchUpdate.ts";
import { pickDefined } from "../synth/patch/pickDefined.ts";
import { isCanonicalSynthPatch, isVersionedSynthPatch } from "../synth/patch/synthPatchGuards.ts";
import type { TrackSynthPatch } from "./trackSynthPatch.ts";

/**
 * What a track keeps after an update. A track that keeps only changes to its preset goes on doing so; `presetPatch` is
 * then needed to keep what the preset says of an oscillator or LFO that is touched.
 */
export function mergeSynthPatchField(
  base: TrackSynthPatch | null | undefined,
  updates: TrackSynthPatch,
  presetPatch?: SynthPatch,
): TrackSynthPatch {
  if (isVersionedSynthPatch(updates)) return normalizeSynthPatch(updates);
  if (isVersionedSynthPatch(base)) {
    const patch = isCanonicalSynthPatch(base) ? (base as SynthPatch) : normalizeSynthPatch(base);
    return mergeSynthPatch(patch, withModRouteDependenciesEnabled(patch, updates));
  }
  const played = presetPatch && mergeSynthPatch(presetPatch, base);
  const resolved = withModRouteDependenciesEnabled(played ?? base, updates);
  return mergeSynthPatchParamsUpdate(base, resolved, played) ?? {};
}

/**
 * Two partial patches in one. Oscillators and LFOs become complete once they are touched twice: out of `played`, the
 * patch that `base` gives together with its preset, or else out of the default patch.
 */
export function mergeSynthPatchParamsUpdate(
  base: SynthPatchUpdate | null | undefined,
  updates: SynthPatchUpdate | null | undefined,
  played?: SynthPatch,
): SynthPatchUpdate | undefined {
  if (!updates) return base ?? undefined;
  if (!base) return normalizeSynthPatchUpdate(updates);
  const oscillator = (name: "oscA" | "oscB") => {
    if (!updates[name]) return base[name];
    const own = base[name] ? normalizeSynthOscillatorParams(base[name]) : DEFAULT_SYNTH_PATCH[name];
    return mergeSynthOscillatorParams(played?.[name] ?? own, updates[name]);
  };
  const lfo = (name: "lfo1" | "lfo2") => {
    if (!updates[name]) return base[name];
    const own = base[name] ? normalizeSynthLfoParams(base[name]) : DEFAULT_SYNTH_PATCH[name];
    return mergeSynthLfoParams(played?.[name] ?? own, updates[name]);
  };
  return normalizeSynthPatchUpdate({
    ...base,
    ...pickDefined(updates),
    oscA: oscillator("oscA"),
    oscB: oscillator("oscB"),
    sub: overlay(base.sub, updates.sub),
    noise: overlay(base.noise, updates.noise),
    filter: overlay(base.filter, updates.filter),
    amp: overlayWithEnvelope(base.amp, updates.amp),
    env2: overlayWithEnvelope(base.env2, updates.env2),
    env3: overlayWithEnvelope(base.env3, updates.env3),
    lfo1: lfo("lfo1"),
    lfo2: lfo("lfo2"),
    modMatrix: combineSynthModMatrixUpdates(base.modMatrix, updates.modMatrix),
  });
}

function overlay<T extends object>(base: T | undefined, update: T | undefined): T | undefined {
  return base && update ? { ...base, ...pickDefined(update) } : (update ?? base);
}

function overlayWithEnvelope<T extends { readonly envelope?: object }>(
  base: T | undefined,
  update: T | undefined,
): T | undefined {
  const section = overlay(base, update);
  return section && { ...section, envelope: overlay(base?.envelope, update?.envelope) };
}
