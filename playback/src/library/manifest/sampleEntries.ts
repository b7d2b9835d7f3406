/*
 * Turns the samples of the instrument manifest into the entries that the sampler and the previews
 * take, looked up by instrument or by preset. Both lookups wait for the manifest, choose samples
 * from it and share one conversion; without a manifest they give an empty list. Preset lookups
 * keep their index and their finished entries under the manifest object, so another manifest
 * object starts afresh.
 */
import { pageLogger } from "@corvane/page/log";
import type { DeviceKind } from "@corvane/sound-catalog";
import { isBuiltInDrumKit } from "../drums/drumKits.ts";
import { deviceKindOfManifestPreset } from "./deviceKindOfInstrument.ts";
import { remoteInstrumentBaseUrl } from "./instrumentAddresses.ts";
import { findManifestPreset, getInstrumentManifest } from "./instrumentManifest.ts";
import type { InstrumentManifest, ManifestPreset, ManifestSample } from "./manifestFile.ts";
import { type InstrumentSampleEntry, toSampleEntry } from "./sampleEntry.ts";

export async function getInstrumentSampleEntries(instrumentId: string): Promise<readonly InstrumentSampleEntry[]> {
  const manifest = await getInstrumentManifest();
  if (!manifest) return [];
  const samples = manifest.instruments.find(({ id }) => id === instrumentId)?.samples ?? [];
  // An unknown id and an instrument without samples look alike here. A built-in drum kit gets no
  // warning, since resolvePresetSamples can still fall back on the kit's own entries.
  if (samples.length === 0 && !isBuiltInDrumKit(instrumentId)) {
    pageLogger.warn(
      `[sampleScanner] No manifest samples found for ${instrumentId}; manifest-only mode returns empty sample set`,
    );
  }
  return toEntries(samples, manifest);
}

/** Samples by preset, in the library's order: what it takes to look through all of them is paid once a manifest. */
const samplesByPreset = new WeakMap<InstrumentManifest, ReadonlyMap<string, readonly ManifestSample[]>>();
const entriesByPreset = new WeakMap<InstrumentManifest, Map<string, readonly InstrumentSampleEntry[]>>();

/** The samples of this preset; with an instrument's id, those of all its presets. */
export async function getPresetSampleEntries(presetId: string): Promise<readonly InstrumentSampleEntry[]> {
  const manifest = await getInstrumentManifest();
  if (!manifest) return [];
  const known = entriesByPreset.get(manifest) ?? new Map<string, readonly InstrumentSampleEntry[]>();
  entriesByPreset.set(manifest, known);
  // An empty result is kept too, as ?? passes over only null and undefined. Callers share the kept
  // array, whose addresses hold the base URL of the first request.
  const entries = known.get(presetId) ?? toEntries(samplesOfPreset(manifest, presetId), manifest);
  known.set(presetId, entries);
  return entries;
}

function samplesOfPreset(manifest: InstrumentManifest, presetId: string): readonly ManifestSample[] {
  const index = samplesByPreset.get(manifest) ?? indexManifestSamplesByPreset(manifest);
  samplesByPreset.set(manifest, index);
  const own = index.get(presetId);
  // Without samples of its own, the id is taken for an instrument's: "Piano" gathers those of
  // "Piano:default", while the colon keeps out "Piano2:default".
  return own ?? [...index].flatMap(([id, samples]) => (id.startsWith(`${presetId}:`) ? samples : []));
}

/**
 * Samples without a preset id are left out, so in a manifest that names no presets each preset
 * lookup comes back empty.
 */
const indexManifestSamplesByPreset = ({ instruments }: InstrumentManifest): ReadonlyMap<string, ManifestSample[]> =>
  Map.groupBy(
    instruments.flatMap(({ samples }) => samples.filter(({ presetId }) => typeof presetId === "string" && presetId)),
    ({ presetId }) => presetId as string,
  );

function toEntries(samples: readonly ManifestSample[], manifest: InstrumentManifest): InstrumentSampleEntry[] {
  const baseUrl = remoteInstrumentBaseUrl();
  return samples.map((sample) => toSampleEntry(baseUrl, sample, manifest));
}

type ManifestPresetDefinition = ManifestPreset & { readonly deviceKind: DeviceKind };

export async function getManifestPresetDefinition(presetId: string): Promise<ManifestPresetDefinition | undefined> {
  const preset = await findManifestPreset(presetId);
  return preset && { ...preset, deviceKind: deviceKindOfManifestPreset(preset) };
}
