/*
 * Turns whatever was stored for a track's effects into a complete record for each kind. Most kinds
 * go straight through the rules of `TRACK_EFFECT_FIELDS`; filter, delay and limiter need a step
 * more, because a missing field there depends on another or has no rule. The defaults are the
 * result of normalising an empty record, so the two can't drift apart. The clamps at the end
 * settle single values against a fallback that the caller chooses.
 */
import { clampChoice } from "../clamp.ts";
import { defaultsOf, normalizeFields } from "../fieldRules.ts";
import { type Fields, fieldsOf } from "../fields.ts";
import { deepFreeze } from "../record.ts";
import {
  COMPRESSOR_DETECTOR_MODES,
  type CompressorDetectorMode,
  DELAY_MODES,
  DELAY_TIME_MODES,
  type DelayMode,
  type DelaySyncDivision,
  type DelayTimeMode,
  TIME_EFFECT_ROUTES,
  type TimeEffectRoute,
  TRACK_EFFECT_FIELDS,
  type TrackEffectParams,
} from "./trackEffects.ts";

/** The mode of filters that were stored before they had one. */
export const LEGACY_FILTER_MODE = "highpass";

/**
 * Must stand above `DEFAULT_TRACK_EFFECTS`: that constant calls `normalizeTrackEffects` while the
 * module loads, which reads this one through `normalizeFilter` and would throw if it weren't set
 * yet.
 */
const DEFAULT_FILTER = defaultsOf(TRACK_EFFECT_FIELDS.filter);

/**
 * Frozen in depth because one object is shared by all who import it; spread it to get a copy that
 * can be changed.
 */
export const DEFAULT_TRACK_EFFECTS: { readonly [Kind in keyof TrackEffectParams]: Readonly<TrackEffectParams[Kind]> } =
  deepFreeze(normalizeTrackEffects({}));

/** Every kind's whole record, with each value brought into its range or replaced by its default. */
export function normalizeTrackEffects(effects: unknown): TrackEffectParams {
  const stored = fieldsOf(effects);
  return {
    filter: normalizeFilter(fieldsOf(stored.filter)),
    eq: normalizeFields(TRACK_EFFECT_FIELDS.eq, fieldsOf(stored.eq)),
    delay: normalizeDelay(fieldsOf(stored.delay)),
    reverb: normalizeFields(TRACK_EFFECT_FIELDS.reverb, fieldsOf(stored.reverb)),
    chorus: normalizeFields(TRACK_EFFECT_FIELDS.chorus, fieldsOf(stored.chorus)),
    distortion: normalizeFields(TRACK_EFFECT_FIELDS.distortion, fieldsOf(stored.distortion)),
    compressor: normalizeFields(TRACK_EFFECT_FIELDS.compressor, fieldsOf(stored.compressor)),
    limiter: normalizeLimiter(fieldsOf(stored.limiter)),
    spectrum: normalizeFields(TRACK_EFFECT_FIELDS.spectrum, fieldsOf(stored.spectrum)),
  };
}

function normalizeFilter(filter: Fields): TrackEffectParams["filter"] {
  // A numeric cutoff marks a filter that was really stored, and NaN counts too. The mode chosen
  // here is only the fallback, so a valid stored mode still wins: `{ cutoffHz: 500 }` gives
  // "highpass", `{}` gives "lowpass".
  const mode = typeof filter.cutoffHz === "number" ? LEGACY_FILTER_MODE : DEFAULT_FILTER.mode;
  return normalizeFields(TRACK_EFFECT_FIELDS.filter, filter, { ...DEFAULT_FILTER, mode });
}

function normalizeDelay(delay: Fields): TrackEffectParams["delay"] {
  // `syncDivision` has no rule, so `normalizeFields` drops it and it is added back here. Any text
  // passes, even one that isn't in `DELAY_SYNC_DIVISIONS`; for anything else `false` is spread,
  // which leaves the key out altogether.
  return {
    ...normalizeFields(TRACK_EFFECT_FIELDS.delay, delay),
    ...(typeof delay.syncDivision === "string" && { syncDivision: delay.syncDivision as DelaySyncDivision }),
  };
}

/** Limiters that were stored before they had a ceiling let nothing past their threshold. */
function normalizeLimiter(limiter: Fields): TrackEffectParams["limiter"] {
  const normalized = normalizeFields(TRACK_EFFECT_FIELDS.limiter, limiter);
  // Tests the raw value, since the normalised one has already been given its default of 0. The
  // threshold is taken after limiting: a stored -100 gives -80 for both.
  return Number.isFinite(limiter.ceilingDb) ? normalized : { ...normalized, ceilingDb: normalized.thresholdDb };
}

export function clampFilterSlope(value: unknown, fallback: 12 | 24): 12 | 24 {
  return value === 24 ? value : fallback;
}

export function clampTimeEffectRoute(value: unknown, fallback: TimeEffectRoute): TimeEffectRoute {
  return clampChoice(value, TIME_EFFECT_ROUTES, fallback);
}

export function clampDelayMode(value: unknown, fallback: DelayMode): DelayMode {
  return clampChoice(value, DELAY_MODES, fallback);
}

export function clampDelayTimeMode(value: unknown, fallback: DelayTimeMode): DelayTimeMode {
  return clampChoice(value, DELAY_TIME_MODES, fallback);
}

export function clampCompressorDetectorMode(value: unknown, fallback: CompressorDetectorMode): CompressorDetectorMode {
  return clampChoice(value, COMPRESSOR_DETECTOR_MODES, fallback);
}
