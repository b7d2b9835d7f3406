import type { TrackEffectKind } from "../effects/effectKinds.ts";
import {
  type EffectRow,
  TIME_EFFECT_ROUTES,
  type TimeEffectRoute,
  TRACK_EFFECT_TABLE,
} from "../effects/trackEffects.ts";
import type { FieldRule } from "../fieldRules.ts";
import type { ParamSpec } from "./paramSpec.ts";

/** The effects' parameters that can be automated, with the ranges and defaults that the effects give them. */
export const FX_PARAM_SPECS: readonly ParamSpec[] = Object.entries<EffectRow>(TRACK_EFFECT_TABLE).flatMap(
  ([kind, { lanes }]) => Object.keys(lanes).flatMap((field) => specsOf(kind as TrackEffectKind, field)),
);

/** What a time effect's level is called in automation; its record holds it as `wet` on either route. */
export function effectMixParamForRoute(route: TimeEffectRoute | undefined): "sendLevel" | "wet" {
  return route === "send" ? "sendLevel" : "wet";
}

/** What automation calls a field of an effect: a time effect's level has a name for each of its routes. */
export function effectParamNames(kind: TrackEffectKind, field: string): readonly string[] {
  const isTimeEffectLevel = field === "wet" && "route" in TRACK_EFFECT_TABLE[kind].fields;
  return isTimeEffectLevel ? TIME_EFFECT_ROUTES.map(effectMixParamForRoute) : [field];
}

function specsOf(effectKind: TrackEffectKind, field: string): ParamSpec[] {
  const { label, fields, lanes }: EffectRow = TRACK_EFFECT_TABLE[effectKind];
  const { name, unit = "normalized", interpolation = "linear" } = lanes[field]!;
  return effectParamNames(effectKind, field).map((param) => ({
    targetId: `effect.${effectKind}.${param}`,
    displayName: `${label} ${param === "sendLevel" ? "Send" : name}`,
    unit,
    ...rangeOf(fields[field]!),
    interpolation,
    category: "effect",
    tapPoint: "effectSlot",
    recordClass: unit === "enum" ? "enum" : "continuous",
    effectKind,
    ...(param === "sendLevel" && { laneScale: "amplitude" }),
  }));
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
