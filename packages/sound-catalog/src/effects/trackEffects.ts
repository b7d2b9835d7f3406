import { choiceRule, type FieldRules, type FieldValues, numberRule, switchRule } from "../fieldRules.ts";
import { FILTER_MODES, FILTER_Q_MAX, FILTER_Q_MIN, type TrackEffectKind } from "./effectKinds.ts";

export const TIME_EFFECT_ROUTES = ["insert", "send"] as const;
export type TimeEffectRoute = (typeof TIME_EFFECT_ROUTES)[number];

export const DELAY_MODES = ["stereo", "pingPong"] as const;
export type DelayMode = (typeof DELAY_MODES)[number];

export const DELAY_TIME_MODES = ["digital", "tape"] as const;
export type DelayTimeMode = (typeof DELAY_TIME_MODES)[number];

/** Straight, dotted and triplet note values. */
export const DELAY_SYNC_DIVISIONS = [
  ...(["1/1", "1/2", "1/4", "1/8", "1/16"] as const),
  ...(["1/2.", "1/4.", "1/8.", "1/16."] as const),
  ...(["1/2T", "1/4T", "1/8T", "1/16T"] as const),
] as const;
export type DelaySyncDivision = (typeof DELAY_SYNC_DIVISIONS)[number];

export const COMPRESSOR_DETECTOR_MODES = ["peak", "rms"] as const;
export type CompressorDetectorMode = (typeof COMPRESSOR_DETECTOR_MODES)[number];

/**
 * What an effect of each kind consists of, a row for each parameter: its type, default, schema and normalising are made
 * from it, and it is passed on to the audio host as it is.
 */
export const TRACK_EFFECT_FIELDS = {
  filter: {
    enabled: switchRule(),
    cutoffHz: numberRule(20, 20000, 20000),
    q: numberRule(FILTER_Q_MIN, FILTER_Q_MAX, 1),
    mix: numberRule(0, 1, 1),
    mode: choiceRule(FILTER_MODES, "lowpass"),
    slopeDbOct: choiceRule([12, 24], 12),
  },
  eq: {
    enabled: switchRule(),
    lowDb: numberRule(-24, 24, 0),
    midDb: numberRule(-24, 24, 0),
    highDb: numberRule(-24, 24, 0),
  },
  delay: {
    enabled: switchRule(),
    timeSeconds: numberRule(0.01, 2, 0.25),
    feedback: numberRule(0, 0.95, 0.25),
    wet: numberRule(0, 1, 0),
    route: choiceRule(TIME_EFFECT_ROUTES, "insert"),
    dampingHz: numberRule(2000, 10000, 6000),
    mode: choiceRule(DELAY_MODES, "stereo"),
    timeMode: choiceRule(DELAY_TIME_MODES, "digital"),
    stereoOffsetMs: numberRule(0, 500, 0),
  },
  reverb: {
    enabled: switchRule(),
    decaySeconds: numberRule(0.1, 10, 1.5),
    wet: numberRule(0, 1, 0),
    route: choiceRule(TIME_EFFECT_ROUTES, "insert"),
    preDelayMs: numberRule(0, 200, 0),
    size: numberRule(0.5, 1.5, 1),
    dampingHz: numberRule(500, 16000, 6000),
    lowCutHz: numberRule(20, 1000, 160),
    width: numberRule(0, 2, 1),
  },
  chorus: {
    enabled: switchRule(),
    frequencyHz: numberRule(0.01, 20, 1.5),
    delayTimeMs: numberRule(0.1, 20, 3.5),
    depth: numberRule(0, 1, 0.4),
    wet: numberRule(0, 1, 0),
    route: choiceRule(TIME_EFFECT_ROUTES, "insert"),
    voices: numberRule(2, 3, 2),
    stereoPhaseDeg: numberRule(0, 180, 90),
    feedback: numberRule(-0.95, 0.95, 0),
  },
  distortion: {
    enabled: switchRule(),
    amount: numberRule(0, 1, 0.2),
    wet: numberRule(0, 1, 0),
    curve: numberRule(0, 3, 0),
    toneHz: numberRule(1000, 20000, 8000),
    outputDb: numberRule(-12, 12, 0),
    quality: choiceRule([0, 1], 0),
  },
  compressor: {
    enabled: switchRule(),
    thresholdDb: numberRule(-80, 0, -18),
    ratio: numberRule(1, 20, 3),
    attackSeconds: numberRule(0.0001, 1, 0.01),
    releaseSeconds: numberRule(0.001, 2, 0.18),
    kneeDb: numberRule(0, 24, 6),
    makeupDb: numberRule(-24, 24, 0),
    autoMakeup: switchRule(),
    sidechainHpfHz: numberRule(20, 500, 80),
    detectorMode: choiceRule(COMPRESSOR_DETECTOR_MODES, "peak"),
  },
  limiter: {
    enabled: switchRule(),
    thresholdDb: numberRule(-80, 0, 0),
    ceilingDb: numberRule(-80, 0, 0),
    releaseMs: numberRule(20, 500, 50),
    lookaheadMs: numberRule(0.5, 5, 2),
    mode: choiceRule([0, 1], 0),
  },
  spectrum: {
    enabled: switchRule(),
    decay: numberRule(0, 1, 0.72),
  },
} satisfies Record<TrackEffectKind, FieldRules>;

type EffectParams = { [Kind in TrackEffectKind]: FieldValues<(typeof TRACK_EFFECT_FIELDS)[Kind]> };

/** Every parameter that an effect of each kind has. */
export interface TrackEffectParams extends EffectParams {
  delay: EffectParams["delay"] & {
    /** Follows the project's tempo instead of `timeSeconds`. A stored set may hold a text unknown here. */
    syncDivision?: DelaySyncDivision;
  };
}

/** A track's effects as stored. Those in the insert order are installed; a record alone installs nothing. */
export type TrackEffects = { insertOrder?: readonly TrackEffectKind[] } & {
  [Kind in TrackEffectKind]?: Partial<TrackEffectParams[Kind]>;
};
