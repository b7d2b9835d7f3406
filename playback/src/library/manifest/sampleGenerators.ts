import type { InstrumentManifest, ManifestSample } from "./manifestFile.ts";

/**
 * How a sample sounds, by the generators of SoundFont 2 and, unless said otherwise, in their units. The velocity's depth is
 * a modulator there: by how many centibels the softest note is below the loudest.
 */
export type SampleGenerators = Readonly<Partial<Record<(typeof COPIED)[number] | (typeof CONVERTED)[number], number>>>;

const COPIED = [
  "coarseTune",
  "fineTune",
  "scaleTuning",
  "exclusiveClass",
  "volEnvAttack",
  "volEnvDelay",
  "volEnvHold",
  "volEnvDecay",
  "volEnvRelease",
  "filterQDb",
  "modEnvDelay",
  "modEnvAttack",
  "modEnvHold",
  "modEnvDecay",
  "modEnvSustain",
  "modEnvRelease",
  "modEnvToPitch",
  "modEnvToFilter",
  "modLfoDelay",
  "modLfoFrequency",
  "modLfoToPitch",
  "modLfoToFilter",
  "vibLfoDelay",
  "vibLfoFrequency",
  "vibLfoToPitch",
  "velocityDepth",
  "reverbSend",
  "chorusSend",
] as const;

/** In centibels, hertz, and from −1 to 1, whatever the library's version. */
const CONVERTED = ["initialAttenuation", "volEnvSustain", "filterCutoffHz", "pan"] as const;

type Units = Pick<InstrumentManifest, "version" | "generatorUnits">;

export function normalizeSampleGenerators(sample: ManifestSample, units: Units): SampleGenerators | undefined {
  const hasCentibels = (units.version ?? 0) >= 4;
  const hasHertz = (units.version ?? 0) >= 3 && units.generatorUnits.filterCutoffHz === "hz";
  const values = {
    ...Object.fromEntries(COPIED.map((name) => [name, finiteNumber(sample[name])])),
    initialAttenuation: convert(sample.initialAttenuation, hasCentibels ? unwrapAttenuation : toCentibels),
    pan: convert(sample.pan, normalizeGeneratorPan),
    volEnvSustain: convert(sample.volEnvSustain, hasCentibels ? (value) => value : toCentibels),
    filterCutoffHz: convert(sample.filterCutoffHz, hasHertz ? aboveZero : cutoffToHertz),
  };
  const given = Object.entries(values).filter(([, value]) => value !== undefined);
  return given.length > 0 ? Object.fromEntries(given) : undefined;
}

export const finiteNumber = (value: unknown): number | undefined =>
  typeof value === "number" && Number.isFinite(value) ? value : undefined;

/** Libraries write it from −1 to 1, or in tenths of a percent from −500 to 500. */
export function normalizeGeneratorPan(value: number): number {
  if (Math.abs(value) <= 1) return value;
  return Math.abs(value) <= 500 ? value / 500 : Math.sign(value);
}

const convert = (value: unknown, to: (value: number) => number | undefined): number | undefined => {
  const given = finiteNumber(value);
  return given === undefined ? undefined : to(given);
};

const toCentibels = (decibels: number): number => decibels * 10;

/** Some banks hold a negative attenuation, which was written as an unsigned number of 16 bits. Louder than full it isn't. */
function unwrapAttenuation(centibels: number): number {
  if (centibels < 0x8000) return centibels;
  const bits = Math.round(centibels) % 0x10000;
  return bits < 0x8000 ? bits : 0;
}

const aboveZero = (value: number): number | undefined => (value > 0 ? value : undefined);

/** The first libraries mixed kilohertz, absolute cents and hertz; the size tells which it is. */
function cutoffToHertz(value: number): number | undefined {
  if (value <= 0) return undefined;
  if (value <= 40) return value * 1000;
  return Number.isInteger(value) && value > 13_500 ? 8.176 * 2 ** (value / 1200) : value;
}
