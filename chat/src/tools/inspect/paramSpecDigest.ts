import { type ParamSpec, pickDefined } from "@corvane/sound-catalog";

/** A parameter as the agent is told of it. */
export const paramSpecDigest = (spec: ParamSpec) => ({
  targetId: spec.targetId,
  displayName: spec.displayName,
  unit: spec.unit,
  min: spec.min,
  max: spec.max,
  default: spec.default,
  interpolation: spec.interpolation,
  recordClass: spec.recordClass,
  category: spec.category,
  tapPoint: spec.tapPoint,
  ...pickDefined({ effectKind: spec.effectKind, panLaw: spec.panLaw }),
});
