import { FILTER_Q_MAX, FILTER_Q_MIN, type TrackEffectKind } from "../effects/effectKinds.ts";
import type { TimeEffectRoute } from "../effects/trackEffects.ts";
import type { ParamSpec, ParamSpecInterpolation, ParamSpecUnit } from "./paramSpec.ts";

export const FX_PARAM_SPECS: readonly ParamSpec[] = [
  fxParam("filter", "cutoffHz", "Filter Cutoff", "Hz", 20, 20000, 20000, "log"),
  fxParam("filter", "q", "Filter Q", "normalized", FILTER_Q_MIN, FILTER_Q_MAX, 1, "linear"),
  fxParam("filter", "mix", "Filter Mix", "normalized", 0, 1, 1, "linear"),
  fxParam("reverb", "wet", "Reverb Mix", "normalized", 0, 1, 0, "linear"),
  fxParam("reverb", "sendLevel", "Reverb Send", "normalized", 0, 1, 0, "linear", { laneScale: "amplitude" }),
  fxParam("reverb", "decaySeconds", "Reverb Decay", "seconds", 0.1, 10, 1.5, "linear"),
  fxParam("delay", "wet", "Delay Mix", "normalized", 0, 1, 0, "linear"),
  fxParam("delay", "sendLevel", "Delay Send", "normalized", 0, 1, 0, "linear", { laneScale: "amplitude" }),
  fxParam("delay", "feedback", "Delay Feedback", "normalized", 0, 0.95, 0.25, "linear"),
  // 0 is "digital", 1 is "tape".
  fxParam("delay", "timeMode", "Delay Time Mode", "enum", 0, 1, 0, "step", { recordClass: "enum" }),
  fxParam("distortion", "amount", "Distortion Drive", "normalized", 0, 1, 0.2, "linear"),
  fxParam("distortion", "wet", "Distortion Mix", "normalized", 0, 1, 0, "linear"),
  fxParam("chorus", "depth", "Chorus Depth", "normalized", 0, 1, 0.4, "linear"),
  fxParam("chorus", "wet", "Chorus Mix", "normalized", 0, 1, 0, "linear"),
  fxParam("chorus", "sendLevel", "Chorus Send", "normalized", 0, 1, 0, "linear", { laneScale: "amplitude" }),
  fxParam("compressor", "thresholdDb", "Compressor Threshold", "dB", -80, 0, -18, "linear"),
  fxParam("compressor", "ratio", "Compressor Ratio", "normalized", 1, 20, 3, "linear"),
  fxParam("eq", "lowDb", "EQ Low", "dB", -24, 24, 0, "linear"),
  fxParam("eq", "midDb", "EQ Mid", "dB", -24, 24, 0, "linear"),
  fxParam("eq", "highDb", "EQ High", "dB", -24, 24, 0, "linear"),
  fxParam("limiter", "thresholdDb", "Limiter Threshold", "dB", -80, 0, 0, "linear"),
  fxParam("limiter", "ceilingDb", "Limiter Ceiling", "dB", -80, 0, 0, "linear"),
];

/** What a time effect's level is called in automation; its record holds it as `wet` on either route. */
export function effectMixParamForRoute(route: TimeEffectRoute | undefined): "sendLevel" | "wet" {
  return route === "send" ? "sendLevel" : "wet";
}

function fxParam(
  effectKind: TrackEffectKind,
  param: string,
  displayName: string,
  unit: ParamSpecUnit,
  min: number,
  max: number,
  defaultValue: number,
  interpolation: ParamSpecInterpolation,
  extras: Partial<Pick<ParamSpec, "recordClass" | "laneScale">> = {},
): ParamSpec {
  return {
    targetId: `effect.${effectKind}.${param}`,
    displayName,
    unit,
    min,
    max,
    default: defaultValue,
    interpolation,
    category: "effect",
    tapPoint: "effectSlot",
    recordClass: "continuous",
    effectKind,
    ...extras,
  };
}
