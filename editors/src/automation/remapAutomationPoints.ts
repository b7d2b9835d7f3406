/*
 * Carries points over to another target by way of their height in a lane, so that only value and
 * curve can change.
 */
import {
  type AutomationPoint,
  type AutomationTarget,
  lookupParamSpec,
  type ParamSpecContext,
} from "@corvane/sound-catalog";
import { automationLaneYToValue, automationValueToLaneY, clampToSpec } from "./lane/laneScale.ts";

interface TargetInContext {
  readonly target: AutomationTarget;
  readonly context?: ParamSpecContext;
}

/** Points for another target that stand as high in its lane as they did in theirs. */
export function remapAutomationPoints(
  points: readonly AutomationPoint[],
  from: TargetInContext,
  to: TargetInContext,
): readonly AutomationPoint[] {
  const newSpec = lookupParamSpec(to.target, to.context);
  if (!newSpec) throw new Error("Cannot automate unsupported target");
  // An old target without a spec is read on the new one's scale.
  const oldSpec = lookupParamSpec(from.target, from.context) ?? newSpec;
  return points.map((point) => {
    const y = automationValueToLaneY(from.target, point.value, oldSpec, 1, 0);
    const value = clampToSpec(newSpec, automationLaneYToValue(to.target, y, newSpec, 1, 0));
    if (newSpec.interpolation === "step") return { ...point, value, curveToNext: "step" };
    // Steps from a stepped target would hold the new one still between points, so they become
    // ramps. Otherwise the curve stays as drawn.
    return { ...point, value, ...(oldSpec.interpolation === "step" && { curveToNext: "linear" }) };
  });
}
