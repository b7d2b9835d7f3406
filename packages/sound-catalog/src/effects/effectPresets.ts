/*
 * Holds the named parameter sets for each effect kind and looks them up by kind and name. The
 * constants per kind are gathered into one catalog, from which the lists of ids are derived once
 * at load. Lookups first test whether the name is the kind's own and then hand out a copy, so
 * callers can change what they get. A preset's key is its id, so renaming the key makes lookups by
 * the old name return null.
 */
import { deepFreeze } from "../record.ts";
import type { TrackEffectKind } from "./effectKinds.ts";
import type { TrackEffectParams } from "./trackEffects.ts";

/**
 * Any string is allowed as a key, so the compiler doesn't notice a name that no preset has. Code
 * that reads a preset has to test the name first.
 */
type EffectPresets<Kind extends TrackEffectKind> = Readonly<Record<string, Readonly<Partial<TrackEffectParams[Kind]>>>>;

/**
 * The order in which presets are written is the order in which their ids are listed.
 */
export const FILTER_PRESETS: EffectPresets<"filter"> = {
  "Low Cut": { mode: "highpass", cutoffHz: 80, q: 0.8, slopeDbOct: 12 },
  Tele: { mode: "lowpass", cutoffHz: 3400, q: 1.3, slopeDbOct: 12 },
  Warm: { mode: "lowpass", cutoffHz: 800, q: 1, slopeDbOct: 12 },
  Notch: { mode: "notch", cutoffHz: 1000, q: 4, slopeDbOct: 12 },
};

export const EQ_PRESETS: EffectPresets<"eq"> = {
  "Gentle Shelf": { lowDb: 2.5, midDb: 0, highDb: 2 },
  Bright: { lowDb: -1, midDb: -2, highDb: 4 },
  Warm: { lowDb: 3, midDb: 1, highDb: -2.5 },
  Scoop: { lowDb: 4, midDb: -4, highDb: 3 },
  Flat: { lowDb: 0, midDb: 0, highDb: 0 },
};

/**
 * Times are in seconds here but in milliseconds for the limiter: a release of 0.12 here would be
 * 120 there.
 */
export const COMPRESSOR_PRESETS: EffectPresets<"compressor"> = {
  Glue: { thresholdDb: -24, ratio: 2, attackSeconds: 0.03, releaseSeconds: 0.25, kneeDb: 12, makeupDb: 2 },
  Punch: { thresholdDb: -14, ratio: 4, attackSeconds: 0.005, releaseSeconds: 0.12, kneeDb: 3, makeupDb: 0 },
};

export const LIMITER_PRESETS: EffectPresets<"limiter"> = {
  Safety: { thresholdDb: -3, ceilingDb: -1, releaseMs: 80, mode: 0, lookaheadMs: 2 },
  Loud: { thresholdDb: -6, ceilingDb: -0.5, releaseMs: 50, mode: 0, lookaheadMs: 2 },
};

/**
 * The flanger's shorter delay, 2.5 ms against 7.5, and its feedback of 0.7 against none set the
 * two apart most.
 */
export const CHORUS_PRESETS: EffectPresets<"chorus"> = {
  Ensemble: {
    enabled: true,
    frequencyHz: 0.28,
    delayTimeMs: 7.5,
    depth: 0.52,
    wet: 0.28,
    voices: 2,
    stereoPhaseDeg: 90,
    feedback: 0,
  },
  Flanger: {
    enabled: true,
    frequencyHz: 0.35,
    delayTimeMs: 2.5,
    depth: 0.65,
    wet: 0.32,
    voices: 2,
    stereoPhaseDeg: 90,
    feedback: 0.7,
  },
};

/**
 * The two presets differ in their mode alone.
 */
export const DELAY_PRESETS: EffectPresets<"delay"> = {
  Stereo: {
    enabled: true,
    timeSeconds: 0.25,
    feedback: 0.28,
    wet: 0.35,
    dampingHz: 6000,
    mode: "stereo",
    timeMode: "digital",
    stereoOffsetMs: 0,
  },
  "Ping Pong": {
    enabled: true,
    timeSeconds: 0.25,
    feedback: 0.28,
    wet: 0.35,
    dampingHz: 6000,
    mode: "pingPong",
    timeMode: "digital",
    stereoOffsetMs: 0,
  },
};

/**
 * The decay is in seconds, the pre-delay in milliseconds.
 */
export const REVERB_PRESETS: EffectPresets<"reverb"> = {
  Plate: {
    enabled: true,
    decaySeconds: 2.8,
    wet: 0.35,
    preDelayMs: 25,
    size: 1.05,
    dampingHz: 5500,
    lowCutHz: 160,
    width: 1.1,
  },
  Hall: {
    enabled: true,
    decaySeconds: 4.2,
    wet: 0.3,
    preDelayMs: 34,
    size: 1.18,
    dampingHz: 4300,
    lowCutHz: 130,
    width: 1.25,
  },
};

/**
 * Each preset uses a different curve, 0 to 3, and only Hard lowers its output, by 1 dB.
 */
export const DISTORTION_PRESETS: EffectPresets<"distortion"> = {
  Soft: { enabled: true, amount: 0.24, wet: 0.34, curve: 0, toneHz: 8000, outputDb: 0, quality: 0 },
  Atan: { enabled: true, amount: 0.3, wet: 0.4, curve: 1, toneHz: 7000, outputDb: 0, quality: 0 },
  Hard: { enabled: true, amount: 0.45, wet: 0.5, curve: 2, toneHz: 6000, outputDb: -1, quality: 0 },
  Diode: { enabled: true, amount: 0.35, wet: 0.42, curve: 3, toneHz: 6500, outputDb: 0, quality: 0 },
};

/**
 * No presets, but the entry is needed: the catalog's type asks for every kind, and the list of ids
 * for this one is then empty instead of undefined.
 */
export const SPECTRUM_PRESETS: EffectPresets<"spectrum"> = {};

/**
 * A new effect kind doesn't compile until it has an entry here. All callers share these objects.
 */
export const EFFECT_PRESET_CATALOG: { readonly [Kind in TrackEffectKind]: EffectPresets<Kind> } = deepFreeze({
  filter: FILTER_PRESETS,
  eq: EQ_PRESETS,
  compressor: COMPRESSOR_PRESETS,
  distortion: DISTORTION_PRESETS,
  limiter: LIMITER_PRESETS,
  chorus: CHORUS_PRESETS,
  delay: DELAY_PRESETS,
  reverb: REVERB_PRESETS,
  spectrum: SPECTRUM_PRESETS,
});

/**
 * Object.fromEntries forgets which keys it was given, hence the cast. It holds because the catalog
 * has an entry for every kind.
 */
export const EFFECT_PRESET_IDS_BY_KIND = Object.freeze(
  Object.fromEntries(Object.entries(EFFECT_PRESET_CATALOG).map(([kind, presets]) => [kind, freezePresetIds(presets)])),
) as Readonly<Record<TrackEffectKind, readonly string[]>>;

/** The same id may name presets of two kinds. */
export function isEffectPresetId(kind: TrackEffectKind, presetId: string): boolean {
  // Only own keys count: a plain lookup or the in operator would also find inherited names such as
  // "constructor".
  return Object.hasOwn(EFFECT_PRESET_CATALOG[kind], presetId);
}

export function getEffectPresetParams<Kind extends TrackEffectKind>(
  kind: Kind,
  presetId: string,
): Partial<TrackEffectParams[Kind]> | null {
  // A shallow copy is enough as long as presets hold only plain values; a nested object would be
  // shared with the catalog. An unknown name gives null, not an empty object.
  return isEffectPresetId(kind, presetId) ? { ...EFFECT_PRESET_CATALOG[kind][presetId] } : null;
}

/**
 * The shared frozen list itself, so a caller that wants to sort it in place has to copy it first.
 */
export function effectPresetIdsForKind(kind: TrackEffectKind): readonly string[] {
  return EFFECT_PRESET_IDS_BY_KIND[kind];
}

/**
 * Keys come in the order written, except that names which look like whole numbers would move to
 * the front.
 */
export function freezePresetIds(presets: Readonly<Record<string, object>>): readonly string[] {
  return Object.freeze(Object.keys(presets));
}
