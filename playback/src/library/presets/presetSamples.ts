/*
 * Finds the samples that a preset plays and picks the one that stands for it in a preview. Each
 * lookup goes from the most specific source to the broadest and takes the first that isn't empty.
 * The preview builds on this: it resolves the preset's samples, picks the nearest to a target
 * note, and derives the path and cache key from that sample's address.
 */
import { instrumentBaseId, normalizeInstrumentDisplayId } from "@corvane/page/appState";
import { isSyntheticPresetId } from "@corvane/sound-catalog";
import { DRUM_KIT_PREVIEW_NOTE, drumKitSampleEntries, isBuiltInDrumKit } from "../drums/drumKits.ts";
import { relativeSamplePath } from "../manifest/instrumentAddresses.ts";
import { getInstrumentSampleEntries, getPresetSampleEntries } from "../manifest/sampleEntries.ts";
import type { InstrumentSampleEntry } from "../manifest/sampleEntry.ts";
import { samplesForPreset } from "./presetSource.ts";

type Entries = readonly InstrumentSampleEntry[];

const MIDDLE_C = 60;

/** What the preset plays; where the library doesn't tell presets apart, what its instrument plays. */
export async function resolvePresetSamples(presetId: string, instrumentId: string): Promise<Entries> {
  // The empty list switches off the fallback to the instrument's entries, so an empty result means
  // that the manifest has nothing under this preset id.
  const own = await resolvePresetSourceSamples(presetId, []);
  if (own.length > 0) return own;
  const entries = await getInstrumentSampleEntries(instrumentId);
  const choices = [samplesForPreset(entries, presetId), entries];
  return choices.find(({ length }) => length > 0) ?? drumKitSampleEntries(instrumentId);
}

export async function resolvePresetSourceSamples(presetId: string, instrumentEntries: Entries): Promise<Entries> {
  const entries = await getPresetSampleEntries(presetId);
  // The unfiltered entries matter when the id is an instrument's: "Piano" brings samples marked
  // "Piano:default", which the filter drops because the ids differ. If all three are empty, the
  // instrument's entries are returned even though they name other presets.
  const choices = [samplesForPreset(entries, presetId), entries, samplesForPreset(instrumentEntries, presetId)];
  return choices.find(({ length }) => length > 0) ?? instrumentEntries;
}

/** The sample that stands for all: the nearest to the note, the lower of two. */
export const pickRepresentativeSample = (entries: Entries, targetNote = MIDDLE_C): InstrumentSampleEntry | undefined =>
  entries
    .filter(({ url }) => url)
    .toSorted(
      (a, b) => Math.abs(a.midiNote - targetNote) - Math.abs(b.midiNote - targetNote) || a.midiNote - b.midiNote,
    )
    .at(0);

export interface PreviewSample {
  readonly instrumentId: string;
  readonly sample: InstrumentSampleEntry;
  readonly samplePath?: string;
  /** The key under which its drawn waveform is kept. */
  readonly cacheKey: string;
}

/** The sample whose waveform a preset shows; nothing for one that the synthesizer plays. */
export async function resolvePreviewSample(id: string, targetNote?: number): Promise<PreviewSample | undefined> {
  const presetId = normalizeInstrumentDisplayId(id);
  if (isSyntheticPresetId(presetId)) return undefined;
  const instrumentId = instrumentBaseId(presetId);
  const entries = await resolvePresetSamples(presetId, instrumentId);
  // Only a missing target note gives way to the usual one; note 0 is kept.
  const usualNote = isBuiltInDrumKit(instrumentId) ? DRUM_KIT_PREVIEW_NOTE : MIDDLE_C;
  const sample = pickRepresentativeSample(entries, targetNote ?? usualNote);
  if (!sample) return undefined;
  const samplePath = previewSamplePath(sample.url);
  // Presets that resolve to the same file get the same key and so share one waveform.
  return { instrumentId, sample, samplePath, cacheKey: samplePath ?? sample.url };
}

/**
 * Addresses of this form are relative already and serve as the path unchanged.
 */
const previewSamplePath = (url: string): string | undefined =>
  url.startsWith("og-multisampled/") ? url : relativeSamplePath(url);
