import { normalizeInstrumentDisplayId } from "@corvane/page/appState";
import { relativeSamplePath } from "../manifest/instrumentAddresses.ts";
import { getInstrumentManifest } from "../manifest/instrumentManifest.ts";
import { getInstrumentSampleEntries, getManifestPresetDefinition } from "../manifest/sampleEntries.ts";
import type { InstrumentSampleEntry } from "../manifest/sampleEntry.ts";
import { decodeSampleBytes, fetchAndDecodeSample, type SampleFetcher } from "../samples/decodeSamples.ts";
import { cachedSampleResponse } from "../samples/sampleCache.ts";
import { pickRepresentativeSample, resolvePresetSourceSamples } from "./presetSamples.ts";
import { type AudioFormat, describePresetSource, type PresetSourceMetadata } from "./presetSource.ts";

/** For every preset that plays the instrument, by preset id. One sample is decoded for all of them. */
export async function buildPresetSourceMetadata(
  instrumentId: string,
  options: {
    readonly category: string;
    readonly bytesStored?: number;
    readonly fetchInstalledSample: SampleFetcher;
  },
): Promise<Readonly<Record<string, PresetSourceMetadata>>> {
  const entries = await getInstrumentSampleEntries(instrumentId);
  const representative = pickRepresentativeSample(entries);
  const probedAudioFormat =
    representative && (await probeSampleAudioFormat(options.fetchInstalledSample, instrumentId, representative));
  const described = (await presetIdsUsingInstrument(instrumentId)).map(async (presetId) => {
    const category = (await getManifestPresetDefinition(presetId))?.category ?? options.category;
    const samples = await resolvePresetSourceSamples(presetId, entries);
    const { bytesStored } = options;
    return [presetId, describePresetSource({ category, samples, presetId, bytesStored, probedAudioFormat })] as const;
  });
  return Object.fromEntries(await Promise.all(described));
}

async function presetIdsUsingInstrument(instrumentId: string): Promise<readonly string[]> {
  const presets = (await getInstrumentManifest())?.presets ?? [];
  const using = presets.filter(({ zones }) => zones.some((zone) => zone.instrumentId === instrumentId));
  return [...new Set([normalizeInstrumentDisplayId(instrumentId), ...using.map(({ id }) => id)])];
}

async function probeSampleAudioFormat(
  fetchSample: SampleFetcher,
  instrumentId: string,
  { url, sampleRate }: InstrumentSampleEntry,
): Promise<AudioFormat | undefined> {
  try {
    const path = relativeSamplePath(url);
    // While an instrument is still being installed, its files are to be had only here.
    const cached = path ? await cachedSampleResponse(path) : undefined;
    const decoded = cached?.ok
      ? await decodeSampleBytes(await cached.arrayBuffer())
      : await fetchAndDecodeSample(fetchSample, instrumentId, url, path);
    // Whatever is decoded comes at the decoder's own rate. The file's is what the library says.
    return { sampleRate: sampleRate ?? decoded.sampleRate, channels: decoded.numberOfChannels };
  } catch {
    return undefined;
  }
}
