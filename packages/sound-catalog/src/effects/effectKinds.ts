export const TRACK_EFFECT_KINDS = [
  "filter",
  "eq",
  "compressor",
  "distortion",
  "limiter",
  "chorus",
  "delay",
  "reverb",
  "spectrum",
] as const;

/** A track holds at most one effect of each kind, so the kind is also the effect's instance id. */
export type TrackEffectKind = (typeof TRACK_EFFECT_KINDS)[number];

export const TRACK_EFFECT_KIND_SET: ReadonlySet<string> = new Set(TRACK_EFFECT_KINDS);

export const DEFAULT_TRACK_INSERT_ORDER: readonly TrackEffectKind[] = TRACK_EFFECT_KINDS;

/** Switched off for users: still read and kept where a project has one, but never installed. */
export const DISABLED_TRACK_EFFECT_KINDS: readonly TrackEffectKind[] = ["spectrum"];

export const DISABLED_TRACK_EFFECT_KIND_SET: ReadonlySet<string> = new Set(DISABLED_TRACK_EFFECT_KINDS);

export const EFFECT_INSTANCE_STABLE_ID_PATTERN = /^[a-zA-Z0-9][a-zA-Z0-9_-]{0,127}$/;

/** The resonance range that the effect, the synthesizer's filter and their parameters share. */
export const FILTER_Q_MIN = 0.5;
export const FILTER_Q_MAX = 12;

export const FILTER_MODES = ["lowpass", "highpass", "bandpass", "notch"] as const;
export type FilterMode = (typeof FILTER_MODES)[number];
