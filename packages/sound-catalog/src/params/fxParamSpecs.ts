import type { TrackEffectKind } from "../effects/effectKinds.ts";
import { type TimeEffectRoute, TRACK_EFFECT_FIELDS } from "../effects/trackEffects.ts";
import type { FieldRule } from "../fieldRules.ts";
import type { ParamSpec, ParamSpecInterpolation, ParamSpecUnit } from "./paramSpec.ts";

/** The effects' parameters that can be automated, with the ranges and defaults that the effects give them. */
export const FX_PARAM_SPECS: readonly ParamSpec[] = [
  fxParam("filter", "cutoffHz", "Filter Cutoff", "Hz", "log"),
  fxParam("filter", "q", "Filter Q"),
  fxParam("filter", "mix", "Filter Mix"),
  fxParam("reverb", "wet", "Reverb Mix"),
  sendLevel("reverb", "Reverb Send"),
  fxParam("reverb", "decaySeconds", "Reverb Decay", "seconds"),
  fxParam("delay", "wet", "Delay Mix"),
  sendLevel("delay", "Delay Send"),
  fxParam("delay", "feedback", "Delay Feedback"),
  fxParam("delay", "timeMode", "Delay Time Mode", "enum", "step"),
  fxParam("distortion", "amount", "Distortion Drive"),
  fxParam("distortion", "wet", "Distortion Mix"),
  fxParam("chorus", "depth", "Chorus Depth"),
  fxParam("chorus", "wet", "Chorus Mix"),
  sendLevel("chorus", "Chorus Send"),
  fxParam("compressor", "thresholdDb", "Compressor Threshold", "dB"),
  fxParam("compressor", "ratio", "Compressor Ratio"),
  fxParam("eq", "lowDb", "EQ Low", "dB"),
  fxParam("eq", "midDb", "EQ Mid", "dB"),
  fxParam("eq", "highDb", "EQ High", "dB"),
  fxParam("limiter", "thresholdDb", "Limiter Threshold", "dB"),
  fxParam("limiter", "ceilingDb", "Limiter Ceiling", "dB"),
];

/** What a time effect's level is called in automation; its record holds it as `wet` on either route. */
export function effectMixParamForRoute(route: TimeEffectRoute | undefined): "sendLevel" | "wet" {
  return route === "send" ? "sendLevel" : "wet";
}

function fxParam<Kind extends TrackEffectKind>(
  effectKind: Kind,
  param: keyof (typeof TRACK_EFFECT_FIELDS)[Kind] & string,
  displayName: string,
  unit: ParamSpecUnit = "normalized",
  interpolation: ParamSpecInterpolation = "linear",
): ParamSpec {
  return {
    targetId: `effect.${effectKind}.${param}`,
    displayName,
    unit,
    ...rangeOf(TRACK_EFFECT_FIELDS[effectKind][param] as FieldRule),
    interpolation,
    category: "effect",
    tapPoint: "effectSlot",
    recordClass: unit === "enum" ? "enum" : "continuous",
    effectKind,
  };
}

function sendLevel(effectKind: "reverb" | "delay" | "chorus", displayName: string): ParamSpec {
  const targetId = `effect.${effectKind}.sendLevel`;
  return { ...fxParam(effectKind, "wet", displayName), targetId, laneScale: "amplitude" };
}

/** A lane holds the place of a choice among its choices, and 0 or 1 for a switch. */
function rangeOf(rule: FieldRule): Pick<ParamSpec, "min" | "max" | "default"> {
  switch (rule.kind) {
    case "number":
      return { min: rule.min, max: rule.max, default: rule.default };
    case "switch":
      return { min: 0, max: 1, default: Number(rule.default) };
    case "choice":
      return { min: 0, max: rule.choices.length - 1, default: rule.choices.indexOf(rule.default) };
  }
}
