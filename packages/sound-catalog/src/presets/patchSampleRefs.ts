/*
 * Finds and replaces the sample references that the two oscillators of a patch play. The functions
 * that read go through forEachSampleRef, directly or by way of listSampleRefs, so they agree on
 * what counts as played and on the order, oscA before oscB. mapSynthPatchSampleRefs is the writing
 * counterpart and makes the same check of the source mode itself.
 */
import type { SynthOscillatorParams } from "../synth/model/oscillator.ts";
import type { ProjectAssetReference } from "../synth/model/projectAssetReference.ts";
import type { SynthSampleReference } from "../synth/model/sampleReference.ts";
import type { SynthPatch } from "../synth/model/synthPatch.ts";
import { normalizeSynthPatch } from "../synth/patch/normalizeSynthPatch.ts";

// The samples that a patch plays. What an oscillator only remembers for a switch back doesn't count.

export type SynthOscillatorName = "oscA" | "oscB";
export type EmbeddedSampleReference = Extract<SynthSampleReference, { kind: "embedded" }>;

export function forEachSampleRef(
  patch: SynthPatch,
  visit: (reference: SynthSampleReference, oscillator: SynthOscillatorName) => void,
): void {
  for (const name of ["oscA", "oscB"] as const) {
    const { source } = patch[name];
    if (source.mode === "sample") visit(source.sampleRef, name);
  }
}

export function listSampleRefs(patch: SynthPatch): SynthSampleReference[] {
  // Duplicates stay: two oscillators that play the same sample give two entries.
  const references: SynthSampleReference[] = [];
  forEachSampleRef(patch, (reference) => references.push(reference));
  return references;
}

/** A copy that plays other samples, or the same ones under other references. */
export function mapSynthPatchSampleRefs(
  patch: SynthPatch,
  mapRef: (reference: SynthSampleReference) => SynthSampleReference,
): SynthPatch {
  const mapOscillator = (oscillator: SynthOscillatorParams): SynthOscillatorParams => {
    const { source } = oscillator;
    if (source.mode !== "sample") return oscillator;
    return { ...oscillator, source: { ...source, sampleRef: mapRef(source.sampleRef) } };
  };
  // Normalizing comes first, so mapRef receives the references of the normalized copy. It runs for
  // oscA before oscB, and an error that it throws reaches the caller with no patch returned.
  const copy = normalizeSynthPatch(patch);
  return { ...copy, oscA: mapOscillator(copy.oscA), oscB: mapOscillator(copy.oscB) };
}

/** One for each content hash. */
export function listEmbeddedUserPresetSampleRefs(patch: SynthPatch): EmbeddedSampleReference[] {
  const byContentHash = new Map<string, EmbeddedSampleReference>();
  for (const reference of listSampleRefs(patch)) {
    // A later reference replaces an earlier one with the same hash. If oscA and oscB embed one
    // sample under different display names, the single entry returned is that of oscB.
    if (reference.kind === "embedded") byContentHash.set(reference.contentHash, reference);
  }
  return [...byContentHash.values()];
}

/** One for each oscillator, also where both play the same asset. */
export function listProjectAssetSampleRefsForEmbed(
  patch: SynthPatch,
): { oscillator: SynthOscillatorName; asset: ProjectAssetReference }[] {
  const assets: { oscillator: SynthOscillatorName; asset: ProjectAssetReference }[] = [];
  forEachSampleRef(patch, (reference, oscillator) => {
    if (reference.kind === "projectAsset") assets.push({ oscillator, asset: reference.asset });
  });
  return assets;
}

export function trackPatchHasEmbeddedSampleRef(patch: SynthPatch): boolean {
  return listSampleRefs(patch).some(({ kind }) => kind === "embedded");
}
