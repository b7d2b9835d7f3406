import type { TrackEffectKind } from "../effects/effectKinds.ts";

/** "normalized" is any number without a unit, whatever its range. */
export type ParamSpecUnit = "Hz" | "normalized" | "seconds" | "enum" | "dB" | "ms" | "midi";
export type ParamSpecInterpolation = "linear" | "log" | "step";
export type ParamSpecCategory = "mixer" | "effect" | "instrument" | "midi";
export type ParamSpecTapPoint = "effectSlot" | "instrument" | "trackGain" | "trackPan" | "masterGain";
export type ParamSpecRecordClass = "continuous" | "enum";

/** What makes the notes of a track. */
export type DeviceKind = "sampler" | "drums" | "synth";

/** One parameter that can be set by value, shown to the agent and mostly automated. */
export interface ParamSpec {
  readonly targetId: string;
  readonly displayName: string;
  readonly unit: ParamSpecUnit;
  readonly min: number;
  readonly max: number;
  readonly default: number;
  readonly interpolation: ParamSpecInterpolation;
  readonly category: ParamSpecCategory;
  readonly tapPoint: ParamSpecTapPoint;
  readonly recordClass: ParamSpecRecordClass;
  readonly effectKind?: TrackEffectKind;
  /** Drawn and edited on a decibel scale of its fraction of the range. */
  readonly laneScale?: "amplitude";
  readonly panLaw?: "constantPower";
}
