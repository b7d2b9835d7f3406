import type { InstrumentManifest, ManifestSample } from "./manifestFile.ts";
import {
  finiteNumber,
  normalizeGeneratorPan,
  normalizeSampleGenerators,
  type SampleGenerators,
} from "./sampleGenerators.ts";

/** A sample as the sampler and the previews take it. */
export interface InstrumentSampleEntry
  extends Readonly<Partial<Record<(typeof TEXTS)[number], string>>>,
    Readonly<Partial<Record<(typeof NUMBERS)[number], number>>> {
  readonly url: string;
  /** The key at which it sounds as recorded. */
  readonly midiNote: number;
  /** The same key's name. */
  readonly baseNote?: string;
  /** The two files of a sample in stereo that was split. */
  readonly leftUrl?: string;
  readonly rightUrl?: string;
  readonly leftPan?: number;
  readonly rightPan?: number;
  readonly generators?: SampleGenerators;
}

const TEXTS = [
  "sampleId",
  "instrumentId",
  "instrumentZoneId",
  "presetId",
  "presetZoneId",
  /** "sustain", "short" or "release". */
  "articulation",
  /** "stereoInterleaved" or "stereoSplit"; absent for one channel. */
  "channelLayout",
  /** Only "forward" loops. */
  "loopMode",
  /** "auto" or "sf2". */
  "loopSource",
] as const;

/** Keys and velocities that it answers, both ends included; frames of its file; gains. */
const NUMBERS = [
  "keyLow",
  "keyHigh",
  "velocityLow",
  "velocityHigh",
  "sampleRate",
  "startFrame",
  "loopStartFrame",
  "loopEndFrame",
  "releaseStartFrame",
  "gainDb",
  "gainLinear",
  "releaseGainScale",
] as const;

/** What banks mean by a sample without a key of its own. */
const UNPITCHED_ROOT = 60;

export function toSampleEntry(
  baseUrl: string,
  sample: ManifestSample,
  manifest: InstrumentManifest,
): InstrumentSampleEntry {
  const [path, leftPath, rightPath] = [sample.path, sample.leftPath, sample.rightPath].map(givenText);
  const url = (file: string | undefined) => file && baseUrl + file;
  const pan = (value: unknown) => {
    const given = finiteNumber(value);
    return given === undefined ? undefined : normalizeGeneratorPan(given);
  };
  const fields = {
    ...Object.fromEntries(TEXTS.map((name) => [name, givenText(sample[name])])),
    ...Object.fromEntries(NUMBERS.map((name) => [name, finiteNumber(sample[name])])),
    baseNote: givenText(sample.noteName),
    leftUrl: url(leftPath),
    rightUrl: url(rightPath),
    leftPan: pan(sample.leftPan),
    rightPan: pan(sample.rightPan),
    generators: normalizeSampleGenerators(sample, manifest),
  };
  return {
    url: baseUrl + (path ?? leftPath ?? rightPath ?? ""),
    midiNote: finiteNumber(sample.midiNote) ?? UNPITCHED_ROOT,
    ...Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)),
  };
}

/** Every file that the sample is made of. */
export function sampleFilePaths({ path, channelLayout, leftPath, rightPath }: ManifestSample): readonly string[] {
  const files = channelLayout === "stereoSplit" ? [path, leftPath, rightPath] : [path];
  return [...new Set(files.map(givenText).filter((file) => file !== undefined))];
}

const givenText = (value: unknown): string | undefined => (typeof value === "string" && value ? value : undefined);
