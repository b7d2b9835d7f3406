import type { TrackEffectKind } from "../effects/effectKinds.ts";

/** "normalized" is any number without a unit, whatever its range. */
export type ParamSpecUnit = "Hz" | "normalized" | "seconds" | "enum" | "dB" | "ms" | "midi";
export type ParamSpecInterpolation = "linear" | "log" | "step";
export type ParamSpecCategory = "mixer" | "effect" | "instrument" | "midi";
export type ParamSpecTapPoint = "effectSlot" | "instrument" | "trackGain" | "trackPan" | "masterGain";
export type ParamSpecRecordClass = "continuous" | "enum";

/** One parameter that can be set by value, shown to the agent and mostly automated. */
export interface ParamSpec {
  targetId: string;
  displayName: string;
  unit: ParamSpecUnit;
  min: number;
  max: number;
  default: number;
  interpolation: ParamSpecInterpolation;
  category: ParamSpecCategory;
  tapPoint: ParamSpecTapPoint;
  recordClass: ParamSpecRecordClass;
  effectKind?: TrackEffectKind;
  /** Drawn and edited on a decibel scale of its fraction of the range. */
  laneScale?: "amplitude";
  panLaw?: "constantPower";
}
