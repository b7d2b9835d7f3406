import { pageLogger } from "@corvane/page/log";
import {
  getPresetSampleEntries,
  type InstrumentSampleEntry,
  instrumentLibrary,
  samplesForPreset,
} from "../../library/index.ts";
import { loadSampleShapes } from "./loadSampleShapes.ts";
import { buildSampleZones, playedUrls, type SampleZone } from "./sampleZones.ts";

export interface LoadedPreset {
  readonly zones: readonly SampleZone[];
  /** Its notes sound to their end, whenever the key goes up. */
  readonly isPercussive: boolean;
}

/** Reads all that an installed instrument plays with this preset. */
export async function loadPresetZones(instrumentId: string, presetId: string): Promise<LoadedPreset> {
  await instrumentLibrary.loadInstrument(instrumentId);
  const definition = instrumentLibrary.getInstrument(instrumentId);
  if (!definition) throw new Error(`Instrument definition not found after load: ${instrumentId}`);
  const samples = await presetSamples(presetId, definition.samples);
  if (samples.length === 0) throw new Error(`No samples found for preset: ${presetId} (instrument ${instrumentId})`);
  const urls = samples.flatMap(playedUrls);
  if (urls.length === 0) {
    throw new Error(`No sample URLs resolved for preset: ${presetId} (instrument ${instrumentId})`);
  }
  const files = [...new Set(urls)];
  if (files.length < urls.length) {
    const count = urls.length - files.length;
    pageLogger.info(
      `[MultisampledInstrument] ${instrumentId} deduplicated ${count} duplicate sample URL(s) for ${presetId}`,
    );
  }
  return {
    zones: buildSampleZones(samples, await loadSampleShapes(instrumentId, files)),
    // A vibraphone or a synth drum is struck too, but its samples are short and go on by their loops.
    isPercussive: definition.category === "percussion",
  };
}

async function presetSamples(
  presetId: string,
  ofInstrument: readonly InstrumentSampleEntry[],
): Promise<readonly InstrumentSampleEntry[]> {
  const own = await getPresetSampleEntries(presetId);
  return own.length > 0 ? own : samplesForPreset(ofInstrument, presetId);
}
