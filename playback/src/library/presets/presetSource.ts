/*
 * Puts together the one-line description of where a preset's sound comes from. The samples are
 * first narrowed to the preset, then each helper makes one part of the line or nothing, and
 * metadataOf joins what is left. The format found by decoding a sample takes precedence over what
 * the entries say. Synthesizer presets skip the samples and get a fixed second part.
 */
import { GM_INSTRUMENT_CATEGORY_LABELS } from "@corvane/sound-catalog";
import { categoryOrMisc } from "../installs/installRecord.ts";
import type { InstrumentSampleEntry } from "../manifest/sampleEntry.ts";
import { midiPitchLabel } from "../noteNames.ts";

/** An instrument in one line: "Piano · 30 samples · A0–C8 · 44.1 kHz · Stereo · 12.3 MB". */
export interface PresetSourceMetadata {
  readonly segments: readonly string[];
  readonly summary: string;
}

export interface AudioFormat {
  readonly sampleRate: number;
  readonly channels: number;
}

type Entries = readonly InstrumentSampleEntry[];

export function describePresetSource(source: {
  readonly category?: string;
  readonly samples: Entries;
  readonly presetId: string;
  readonly bytesStored?: number;
  /** Of a decoded sample, where one could be. */
  readonly probedAudioFormat?: AudioFormat;
}): PresetSourceMetadata {
  // Callers may pass the whole instrument's samples, so the count, range and rate have to be taken
  // from the filtered list.
  const samples = samplesForPreset(source.samples, source.presetId);
  return metadataOf([
    GM_INSTRUMENT_CATEGORY_LABELS[categoryOrMisc(source.category)],
    samples.length > 0 && `${samples.length} ${samples.length === 1 ? "sample" : "samples"}`,
    noteRangeLabel(samples),
    audioFormatLabel(samples, source.probedAudioFormat),
    source.bytesStored !== undefined && source.bytesStored > 0 && formatByteSize(source.bytesStored),
  ]);
}

export const describeSynthSource = (category = "synthLead"): PresetSourceMetadata =>
  metadataOf([GM_INSTRUMENT_CATEGORY_LABELS[categoryOrMisc(category)], "Oscillator"]);

/**
 * Parts that don't apply arrive as false or undefined and are dropped here, so no separator is
 * left without text beside it.
 */
function metadataOf(parts: readonly (string | false | undefined)[]): PresetSourceMetadata {
  const segments = parts.filter((part) => typeof part === "string");
  return { segments, summary: segments.join(" · ") };
}

/** Samples that name no preset belong to every one. */
export const samplesForPreset = (entries: Entries, presetId: string): Entries =>
  entries.filter((entry) => !entry.presetId || entry.presetId === presetId);

function noteRangeLabel(entries: Entries): string | undefined {
  if (entries.length === 0) return undefined;
  const ranges = entries.map(sampleKeyRange);
  // The starting values are the opposite ends of the keyboard, so that any key within it replaces
  // them. A bound below 0 or above 127 has no label, and the range is then left out.
  const low = midiPitchLabel(ranges.reduce((lowest, range) => Math.min(lowest, range.low), 127));
  const high = midiPitchLabel(ranges.reduce((highest, range) => Math.max(highest, range.high), 0));
  if (!low || !high) return undefined;
  return low === high ? low : `${low}–${high}`;
}

/**
 * A missing bound falls back to the root key: root 60 with only keyHigh 64 gives 60 to 64. Bounds
 * in reverse order are swapped.
 */
function sampleKeyRange({ midiNote, keyLow = midiNote, keyHigh = midiNote }: InstrumentSampleEntry) {
  return { low: Math.min(keyLow, keyHigh), high: Math.max(keyLow, keyHigh) };
}

function audioFormatLabel(entries: Entries, probed: AudioFormat | undefined): string | undefined {
  // This comes before the check for an empty list, so a probed format shows even without samples.
  if (probed) return `${formatSampleRateLabel(probed.sampleRate)} · ${probed.channels > 1 ? "Stereo" : "Mono"}`;
  if (entries.length === 0) return undefined;
  // A single stereo sample is enough to call the whole set stereo.
  const isStereo = entries.some(({ channelLayout }) =>
    ["stereoInterleaved", "stereoSplit"].includes(channelLayout ?? ""),
  );
  const layout = isStereo ? "Stereo" : "Mono";
  const rate = dominantSampleRate(entries);
  return rate === undefined ? layout : `${formatSampleRateLabel(rate)} · ${layout}`;
}

/** The one that most samples have; of several, the first. */
function dominantSampleRate(entries: Entries): number | undefined {
  const counts = new Map<number, number>();
  for (const { sampleRate = 0 } of entries)
    if (sampleRate > 0) counts.set(sampleRate, (counts.get(sampleRate) ?? 0) + 1);
  // With no usable rate the maximum is -Infinity, which matches no count, so the result is
  // undefined. Map keeps insertion order, which lets the rate seen first win a tie.
  const most = Math.max(...counts.values());
  return [...counts].find(([, count]) => count === most)?.[0];
}

function formatSampleRateLabel(hertz: number): string {
  if (hertz < 1000) return `${hertz} Hz`;
  const kilohertz = hertz / 1000;
  // Whole numbers stay bare and others get one decimal: 48000 gives "48 kHz", 44100 gives "44.1
  // kHz".
  return `${Number.isInteger(kilohertz) ? kilohertz : kilohertz.toFixed(1)} kHz`;
}

export function formatByteSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  // Units are steps of 1024 and stop at megabytes, so 2 × 1024³ bytes read "2048.0 MB".
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}
