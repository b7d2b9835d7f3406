import { numberRule } from "../fieldRules.ts";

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

/** Wider: projects and presets may hold it, and normalising brings it into what is played. */
export const STORED_FILTER_Q = numberRule(0.1, 24, 1);

export const FILTER_MODES = ["lowpass", "highpass", "bandpass", "notch"] as const;
export type FilterMode = (typeof FILTER_MODES)[number];

export function isTrackEffectKind(value: unknown): value is TrackEffectKind {
  return typeof value === "string" && TRACK_EFFECT_KIND_SET.has(value);
}

export function effectInstanceIdForKind(kind: TrackEffectKind): string {
  return kind;
}

export function effectKindFromInstanceId(instanceId: string): TrackEffectKind | undefined {
  return isTrackEffectKind(instanceId) ? instanceId : undefined;
}

export function isTrackEffectKindEnabled(kind: TrackEffectKind): boolean {
  return !DISABLED_TRACK_EFFECT_KIND_SET.has(kind);
}

export function enabledTrackEffectKinds(kinds: readonly TrackEffectKind[]): TrackEffectKind[] {
  return kinds.filter(isTrackEffectKindEnabled);
}

/** What the agent is told when a track holds a disabled kind. */
export function disabledTrackEffectKindMessage(kind: TrackEffectKind): string | null {
  if (isTrackEffectKindEnabled(kind)) return null;
  return "The dedicated Spectrum analyzer insert is temporarily disabled. Live spectrum backgrounds on other rack devices remain. Remove leftover Spectrum instances; do not add or edit them.";
}
