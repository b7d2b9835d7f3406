import { deepFreeze } from "../record.ts";
import { FILTER_MODES, FILTER_Q_MAX, FILTER_Q_MIN, type FilterMode } from "./effectKinds.ts";
import { type Fields, fieldsOf } from "./fields.ts";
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
  type TrackEffectParams,
} from "./trackEffects.ts";

/** The mode of filters that were stored before they had one. */
export const LEGACY_FILTER_MODE = "highpass";

export const DEFAULT_TRACK_EFFECTS: { readonly [Kind in keyof TrackEffectParams]: Readonly<TrackEffectParams[Kind]> } =
  deepFreeze(normalizeTrackEffects({}));

/** Every kind's whole record, with each value brought into its range or replaced by its default. */
export function normalizeTrackEffects(effects: unknown): TrackEffectParams {
  const stored = fieldsOf(effects);
  return {
    filter: normalizeFilter(fieldsOf(stored.filter)),
    eq: normalizeEq(fieldsOf(stored.eq)),
    delay: normalizeDelay(fieldsOf(stored.delay)),
    reverb: normalizeReverb(fieldsOf(stored.reverb)),
    chorus: normalizeChorus(fieldsOf(stored.chorus)),
    distortion: normalizeDistortion(fieldsOf(stored.distortion)),
    compressor: normalizeCompressor(fieldsOf(stored.compressor)),
    limiter: normalizeLimiter(fieldsOf(stored.limiter)),
    spectrum: normalizeSpectrum(fieldsOf(stored.spectrum)),
  };
}

function normalizeFilter(filter: Fields): TrackEffectParams["filter"] {
  return {
    enabled: clampBoolean(filter.enabled, false),
    cutoffHz: clampNumber(filter.cutoffHz, 20000, 20, 20000),
    q: clampNumber(filter.q, 1, FILTER_Q_MIN, FILTER_Q_MAX),
    mix: clampNumber(filter.mix, 1, 0, 1),
    mode: clampFilterMode(filter.mode, typeof filter.cutoffHz === "number" ? LEGACY_FILTER_MODE : "lowpass"),
    slopeDbOct: clampFilterSlope(filter.slopeDbOct, 12),
  };
}

function normalizeEq(eq: Fields): TrackEffectParams["eq"] {
  return {
    enabled: clampBoolean(eq.enabled, false),
    lowDb: clampNumber(eq.lowDb, 0, -24, 24),
    midDb: clampNumber(eq.midDb, 0, -24, 24),
    highDb: clampNumber(eq.highDb, 0, -24, 24),
  };
}

function normalizeDelay(delay: Fields): TrackEffectParams["delay"] {
  return {
    enabled: clampBoolean(delay.enabled, false),
    timeSeconds: clampNumber(delay.timeSeconds, 0.25, 0.01, 2),
    feedback: clampNumber(delay.feedback, 0.25, 0, 0.95),
    wet: clampNumber(delay.wet, 0, 0, 1),
    route: clampTimeEffectRoute(delay.route, "insert"),
    dampingHz: clampNumber(delay.dampingHz, 6000, 2000, 10000),
    mode: clampDelayMode(delay.mode, "stereo"),
    timeMode: clampDelayTimeMode(delay.timeMode, "digital"),
    stereoOffsetMs: clampNumber(delay.stereoOffsetMs, 0, 0, 500),
    ...(typeof delay.syncDivision === "string" && { syncDivision: delay.syncDivision as DelaySyncDivision }),
  };
}

function normalizeReverb(reverb: Fields): TrackEffectParams["reverb"] {
  return {
    enabled: clampBoolean(reverb.enabled, false),
    decaySeconds: clampNumber(reverb.decaySeconds, 1.5, 0.1, 10),
    wet: clampNumber(reverb.wet, 0, 0, 1),
    route: clampTimeEffectRoute(reverb.route, "insert"),
    preDelayMs: clampNumber(reverb.preDelayMs, 0, 0, 200),
    size: clampNumber(reverb.size, 1, 0.5, 1.5),
    dampingHz: clampNumber(reverb.dampingHz, 6000, 500, 16000),
    lowCutHz: clampNumber(reverb.lowCutHz, 160, 20, 1000),
    width: clampNumber(reverb.width, 1, 0, 2),
  };
}

function normalizeChorus(chorus: Fields): TrackEffectParams["chorus"] {
  return {
    enabled: clampBoolean(chorus.enabled, false),
    frequencyHz: clampNumber(chorus.frequencyHz, 1.5, 0.01, 20),
    delayTimeMs: clampNumber(chorus.delayTimeMs, 3.5, 0.1, 20),
    depth: clampNumber(chorus.depth, 0.4, 0, 1),
    wet: clampNumber(chorus.wet, 0, 0, 1),
    route: clampTimeEffectRoute(chorus.route, "insert"),
    voices: clampNumber(chorus.voices, 2, 2, 3),
    stereoPhaseDeg: clampNumber(chorus.stereoPhaseDeg, 90, 0, 180),
    feedback: clampNumber(chorus.feedback, 0, -0.95, 0.95),
  };
}

function normalizeDistortion(distortion: Fields): TrackEffectParams["distortion"] {
  return {
    enabled: clampBoolean(distortion.enabled, false),
    amount: clampNumber(distortion.amount, 0.2, 0, 1),
    wet: clampNumber(distortion.wet, 0, 0, 1),
    curve: clampNumber(distortion.curve, 0, 0, 3),
    toneHz: clampNumber(distortion.toneHz, 8000, 1000, 20000),
    outputDb: clampNumber(distortion.outputDb, 0, -12, 12),
    quality: distortion.quality === 1 ? 1 : 0,
  };
}

function normalizeCompressor(compressor: Fields): TrackEffectParams["compressor"] {
  return {
    enabled: clampBoolean(compressor.enabled, false),
    thresholdDb: clampNumber(compressor.thresholdDb, -18, -80, 0),
    ratio: clampNumber(compressor.ratio, 3, 1, 20),
    attackSeconds: clampNumber(compressor.attackSeconds, 0.01, 0.0001, 1),
    releaseSeconds: clampNumber(compressor.releaseSeconds, 0.18, 0.001, 2),
    kneeDb: clampNumber(compressor.kneeDb, 6, 0, 24),
    makeupDb: clampNumber(compressor.makeupDb, 0, -24, 24),
    autoMakeup: clampBoolean(compressor.autoMakeup, false),
    sidechainHpfHz: clampNumber(compressor.sidechainHpfHz, 80, 20, 500),
    detectorMode: clampCompressorDetectorMode(compressor.detectorMode, "peak"),
  };
}

function normalizeLimiter(limiter: Fields): TrackEffectParams["limiter"] {
  const thresholdDb = clampNumber(limiter.thresholdDb, 0, -80, 0);
  return {
    enabled: clampBoolean(limiter.enabled, false),
    thresholdDb,
    // Limiters that were stored before they had a ceiling let nothing past their threshold.
    ceilingDb: clampNumber(limiter.ceilingDb, thresholdDb, -80, 0),
    releaseMs: clampNumber(limiter.releaseMs, 50, 20, 500),
    lookaheadMs: clampNumber(limiter.lookaheadMs, 2, 0.5, 5),
    mode: limiter.mode === 1 ? 1 : 0,
  };
}

function normalizeSpectrum(spectrum: Fields): TrackEffectParams["spectrum"] {
  return {
    enabled: clampBoolean(spectrum.enabled, false),
    decay: clampNumber(spectrum.decay, 0.72, 0, 1),
  };
}

function clampNumber(value: unknown, fallback: number, min: number, max: number): number {
  return Number.isFinite(value) ? Math.min(Math.max(value as number, min), max) : fallback;
}

function clampBoolean(value: unknown, fallback: boolean): boolean {
  return typeof value === "boolean" ? value : fallback;
}

function clampFilterMode(value: unknown, fallback: FilterMode): FilterMode {
  return oneOf(FILTER_MODES, value, fallback);
}

export function clampFilterSlope(value: unknown, fallback: 12 | 24): 12 | 24 {
  return value === 24 ? value : fallback;
}

export function clampTimeEffectRoute(value: unknown, fallback: TimeEffectRoute): TimeEffectRoute {
  return oneOf(TIME_EFFECT_ROUTES, value, fallback);
}

export function clampDelayMode(value: unknown, fallback: DelayMode): DelayMode {
  return oneOf(DELAY_MODES, value, fallback);
}

export function clampDelayTimeMode(value: unknown, fallback: DelayTimeMode): DelayTimeMode {
  return oneOf(DELAY_TIME_MODES, value, fallback);
}

export function clampCompressorDetectorMode(value: unknown, fallback: CompressorDetectorMode): CompressorDetectorMode {
  return oneOf(COMPRESSOR_DETECTOR_MODES, value, fallback);
}

function oneOf<Choice extends string>(choices: readonly Choice[], value: unknown, fallback: Choice): Choice {
  return choices.includes(value as Choice) ? (value as Choice) : fallback;
}
