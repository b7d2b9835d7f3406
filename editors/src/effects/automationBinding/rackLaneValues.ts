// From where a control of the rack stands, from 0 to 1, to what its lane holds.
import { clamp01, cutoffFromPosition, knobToLevelDb } from "@corvane/page/ui";
import type { TrackEffectKind } from "@corvane/sound-catalog";
import { effectParamKey, getRackNumericSpec, positionToValue } from "../rackNumericSpecs.ts";

/** All other lanes hold positions. */
const IN_THEIR_OWN_UNIT: ReadonlySet<string> = new Set([
  "effect.filter.cutoffHz",
  "effect.filter.q",
  "effect.eq.lowDb",
  "effect.eq.midDb",
  "effect.eq.highDb",
  "effect.compressor.thresholdDb",
  "effect.compressor.ratio",
  "effect.delay.feedback",
  "effect.reverb.decaySeconds",
]);

export function effectLaneValue(kind: TrackEffectKind, param: string, position: number): number {
  const key = effectParamKey(kind, param);
  if (!IN_THEIR_OWN_UNIT.has(key)) return position;
  const { min, max, fromUiValue } = getRackNumericSpec(key);
  return fromUiValue ? fromUiValue(clamp01(position)) : positionToValue(position, min, max);
}

export function instrumentLaneValue(deviceKind: "synth" | "sampler", param: string, position: number): number {
  if (deviceKind === "sampler" && param === "levelDb") return knobToLevelDb(position);
  if (deviceKind === "synth" && param === "filter.cutoffHz") return cutoffFromPosition(position);
  return position;
}
