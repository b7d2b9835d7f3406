/*
 * Finds the project assets that a snapshot or a list of operations refers to.
 * `discoverTrackInstrumentAssets` reads one track's instrument and serves both:
 * `usedProjectAssets` adds the clips to it, while operations pass it the instrument they would
 * set. On top of that walk, one function groups the uses by asset, another validates each
 * reference, and a third keeps just the ids. A new place for an asset in an instrument therefore
 * has to be added to that shared function, or all three miss it.
 */
import {
  DEFAULT_SYNTH_PATCH,
  isVersionedSynthPatch,
  normalizeSynthOscillatorParams,
  type ProjectAssetReference,
  projectAssetReferenceSchema,
  type SynthOscillatorName,
} from "@corvane/sound-catalog";
import { collator } from "./collation.ts";
import type { ProjectOperation } from "./operationForms.ts";
import type { EngineProjectSnapshot, TrackInstrumentSettings } from "./records.ts";
import { sameAsset } from "./sameAsset.ts";

/** Where a project plays an asset. */
export type ProjectAssetUsage =
  | { readonly kind: "clip"; readonly trackId: string; readonly clipId: string }
  | { readonly kind: "synthOscillator"; readonly trackId: string; readonly oscillator: SynthOscillatorName }
  | { readonly kind: "drumPad"; readonly trackId: string; readonly midiNote: number }
  | { readonly kind: "samplerSample"; readonly trackId: string };

/**
 * A single use, so an asset that is used in two places appears as two of these.
 */
interface UsedProjectAsset {
  readonly asset: ProjectAssetReference;
  readonly usage: ProjectAssetUsage;
}

export interface DiscoveredProjectAsset {
  readonly asset: ProjectAssetReference;
  readonly references: readonly ProjectAssetUsage[];
}

/** Every asset that the snapshot plays or an oscillator remembers, once, in the order of their ids. */
export function discoverProjectAssets(snapshot: EngineProjectSnapshot): DiscoveredProjectAsset[] {
  // Keyed by id alone, so that two descriptions of one asset meet and can be compared.
  const found = new Map<string, { asset: ProjectAssetReference; references: ProjectAssetUsage[] }>();
  for (const { asset, usage } of usedProjectAssets(snapshot)) {
    const known = found.get(asset.assetId);
    if (!known) {
      // Cloned so that the result doesn't share the asset object with the snapshot.
      found.set(asset.assetId, { asset: structuredClone(asset), references: [usage] });
    } else if (sameAsset(known.asset, asset)) {
      known.references.push(usage);
    } else {
      // Picking one of two differing descriptions would depend on which was found first, so
      // neither is taken.
      throw new Error(`Project asset metadata conflict for "${asset.assetId}"`);
    }
  }
  // A map keeps the order in which assets were found, with clips before tracks, so the ids have to
  // be sorted here.
  return [...found.values()].sort((a, b) => collator.compare(a.asset.assetId, b.asset.assetId));
}

/**
 * Lazy, so a caller that throws on one asset stops the walk there.
 */
export function* usedProjectAssets(snapshot: EngineProjectSnapshot): Generator<UsedProjectAsset> {
  for (const { id, trackId, asset } of snapshot.clips) {
    if (asset) yield { asset, usage: { kind: "clip", trackId, clipId: id } };
  }
  for (const { id, instrumentSource } of snapshot.tracks) yield* discoverTrackInstrumentAssets(id, instrumentSource);
}

export function discoverTrackInstrumentAssets(
  trackId: string,
  source: TrackInstrumentSettings | null | undefined,
): UsedProjectAsset[] {
  if (!source) return [];
  const { synthPatch, drumPads, samplerSample } = source;
  const used = [...oscillatorAssets(trackId, synthPatch)];
  // Keys are text, so they are compared as numbers: note 9 comes before note 10.
  const pads = Object.entries(drumPads ?? {}).sort(([a], [b]) => Number(a) - Number(b));
  for (const [note, pad] of pads) {
    // An entry may be there without a pad, and is skipped.
    if (pad) used.push({ asset: pad.asset, usage: { kind: "drumPad", trackId, midiNote: Number(note) } });
  }
  if (samplerSample) used.push({ asset: samplerSample.asset, usage: { kind: "samplerSample", trackId } });
  return used;
}

/** A patch that only changes its preset names no project asset. */
function* oscillatorAssets(trackId: string, patch: unknown): Generator<UsedProjectAsset> {
  if (!isVersionedSynthPatch(patch)) return;
  for (const oscillator of ["oscA", "oscB"] as const) {
    // Normalized against the default of the same oscillator, so that the fields read below are in
    // one known form.
    const { source, lastSampleSource } = normalizeSynthOscillatorParams(
      patch[oscillator],
      DEFAULT_SYNTH_PATCH[oscillator],
    );
    // The remembered sample counts even while the oscillator plays a waveform. If both name the
    // same asset it is yielded twice, and `discoverProjectAssets` then lists two equal references.
    for (const played of [source, lastSampleSource]) {
      // Waveforms and samples that aren't project assets have no asset to report.
      if (played?.mode === "sample" && played.sampleRef.kind === "projectAsset") {
        yield { asset: played.sampleRef.asset, usage: { kind: "synthOscillator", trackId, oscillator } };
      }
    }
  }
}

/** The snapshot itself, once every asset reference in it has been found valid. */
export function parseProjectAssetReferences(snapshot: EngineProjectSnapshot): EngineProjectSnapshot {
  // Throws at the first invalid reference. The parsed copies are dropped.
  for (const { asset } of usedProjectAssets(snapshot)) projectAssetReferenceSchema.parse(asset);
  return snapshot;
}

/** The assets that must be at hand before the operations can be played, sorted. */
export function extractProjectAssetIdsFromOperations(operations: readonly ProjectOperation[]): string[] {
  // The set removes repeats across operations. This sort goes by character codes, not by the
  // collator used above.
  return [...new Set(operations.flatMap(operationAssetIds))].sort();
}

function operationAssetIds(operation: ProjectOperation): string[] {
  switch (operation.type) {
    case "clip.create":
      return operation.clip.asset ? [operation.clip.asset.assetId] : [];
    case "clip.update":
      // A patch that leaves the asset out and one that sets it to null both bring in nothing.
      return operation.patch.asset ? [operation.patch.asset.assetId] : [];
    case "track.create":
      // A new track may have no id yet. The fallback doesn't reach the result, since
      // `instrumentAssetIds` drops the usage and keeps the asset's id.
      return instrumentAssetIds(operation.track.id ?? "", operation.track.instrumentSource);
    case "track.update":
      return instrumentAssetIds(operation.trackId, operation.updates.instrumentSource);
    default:
      return [];
  }
}

function instrumentAssetIds(trackId: string, source: TrackInstrumentSettings | null | undefined): string[] {
  return discoverTrackInstrumentAssets(trackId, source).map(({ asset }) => asset.assetId);
}
