// From where a control of the rack stands, from 0 to 1, to what its lane holds.
import { clamp01, cutoffFromPosition, knobToLevelDb } from "@corvane/page/ui";
import type { TrackEffectKind } from "@corvane/sound-catalog";
import { effectParamKey, findRackNumericSpec, positionToValue } from "../rackNumericSpecs.ts";

export function effectLaneValue(kind: TrackEffectKind, param: string, position: number): number {
  const spec = findRackNumericSpec(effectParamKey(kind, param));
  // A choice of two.
  if (!spec) return position;
  return spec.fromUiValue ? spec.fromUiValue(clamp01(position)) : positionToValue(position, spec.min, spec.max);
}

export function instrumentLaneValue(deviceKind: "synth" | "sampler", param: string, position: number): number {
  if (deviceKind === "sampler" && param === "levelDb") return knobToLevelDb(position);
  if (deviceKind === "synth" && param === "filter.cutoffHz") return cutoffFromPosition(position);
  return position;
}
