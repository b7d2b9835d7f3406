import type { FilterMode, TrackEffectKind } from "./effectKinds.ts";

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

/** Every parameter that an effect of each kind has. */
export interface TrackEffectParams {
  filter: {
    enabled: boolean;
    cutoffHz: number;
    q: number;
    mix: number;
    mode: FilterMode;
    slopeDbOct: 12 | 24;
  };
  eq: {
    enabled: boolean;
    lowDb: number;
    midDb: number;
    highDb: number;
  };
  delay: {
    enabled: boolean;
    timeSeconds: number;
    feedback: number;
    wet: number;
    route: TimeEffectRoute;
    dampingHz: number;
    mode: DelayMode;
    timeMode: DelayTimeMode;
    stereoOffsetMs: number;
    /** Follows the project's tempo instead of `timeSeconds`. A stored set may hold a text unknown here. */
    syncDivision?: DelaySyncDivision;
  };
  reverb: {
    enabled: boolean;
    decaySeconds: number;
    wet: number;
    route: TimeEffectRoute;
    preDelayMs: number;
    size: number;
    dampingHz: number;
    lowCutHz: number;
    width: number;
  };
  chorus: {
    enabled: boolean;
    frequencyHz: number;
    delayTimeMs: number;
    depth: number;
    wet: number;
    route: TimeEffectRoute;
    voices: number;
    stereoPhaseDeg: number;
    feedback: number;
  };
  distortion: {
    enabled: boolean;
    amount: number;
    wet: number;
    curve: number;
    toneHz: number;
    outputDb: number;
    quality: 0 | 1;
  };
  compressor: {
    enabled: boolean;
    thresholdDb: number;
    ratio: number;
    attackSeconds: number;
    releaseSeconds: number;
    kneeDb: number;
    makeupDb: number;
    autoMakeup: boolean;
    sidechainHpfHz: number;
    detectorMode: CompressorDetectorMode;
  };
  limiter: {
    enabled: boolean;
    thresholdDb: number;
    ceilingDb: number;
    releaseMs: number;
    lookaheadMs: number;
    mode: 0 | 1;
  };
  spectrum: {
    enabled: boolean;
    decay: number;
  };
}

/** A track's effects as stored. Those in the insert order are installed; a record alone installs nothing. */
export type TrackEffects = { insertOrder?: readonly TrackEffectKind[] } & {
  [Kind in TrackEffectKind]?: Partial<TrackEffectParams[Kind]>;
};
