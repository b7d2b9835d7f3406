/*
 * Describes an automation lane and turns unknown data into one, or throws. The schema checks the
 * form first and then that the lane and its target name the same track. The parse functions go on
 * to check the order of the points and their values, whose range depends on the target and the
 * context. Data that has passed only a schema, such as a whole list of lanes, may therefore still
 * hold unsorted or out-of-range points.
 */
import { z } from "zod";
import { isAutomatableTarget, lookupParamSpec, type ParamSpecContext } from "../params/automationTargetSpec.ts";
import { automationTargetSchema, stableIdSchema } from "./automationTarget.ts";

export const AUTOMATION_MAX_LANES_PER_PROJECT = 256;
export const AUTOMATION_MAX_POINTS_PER_LANE = 512;
export const AUTOMATION_MIN_BEAT = 0;
export const AUTOMATION_MAX_BEAT = 2 ** 20;

export const automationCurveSchema = z.enum(["linear", "step"]);

/**
 * Any finite value passes here, because the range is known only once the target is.
 */
export const automationPointSchema = z.object({
  timeBeats: z.number().min(AUTOMATION_MIN_BEAT).max(AUTOMATION_MAX_BEAT),
  value: z.number(),
  curveToNext: automationCurveSchema.optional(),
});

export type AutomationPoint = z.infer<typeof automationPointSchema>;

export const automationLaneSchema = z
  .object({
    id: stableIdSchema,
    trackId: stableIdSchema.nullable(),
    target: automationTargetSchema,
    points: z.array(automationPointSchema).max(AUTOMATION_MAX_POINTS_PER_LANE),
    enabled: z.boolean().optional(),
  })
  .check((context) => {
    // An issue such as a beat below 0 doesn't keep zod from running this check, so without the
    // return a lane could be reported for its track as well.
    if (context.issues.length > 0) return;
    const { trackId, target } = context.value;
    const message = trackIdProblem(trackId, target);
    // The path is relative to the lane, which puts the issue on the trackId field instead of on
    // the lane as a whole.
    if (message) context.issues.push({ code: "custom", input: trackId, path: ["trackId"], message });
  });

/**
 * Readonly points keep holders of a lane from editing them in place, which could break the order
 * checked at parsing.
 */
export type AutomationLane = Omit<z.infer<typeof automationLaneSchema>, "points"> & {
  readonly points: readonly AutomationPoint[];
};

export const automationLanesSchema = z.array(automationLaneSchema).max(AUTOMATION_MAX_LANES_PER_PROJECT);

/**
 * Master comes first because its target has no trackId to compare with. A midi target on "t1" in a
 * lane on "t2" gets the last message, which starts with the target's kind.
 */
function trackIdProblem(trackId: string | null, target: AutomationLane["target"]): string | undefined {
  if (target.kind === "master") return trackId === null ? undefined : "master automation lanes require trackId null";
  if (trackId === null) return "non-master automation lanes require trackId";
  return trackId === target.trackId ? undefined : `${target.kind} automation lane trackId must match target.trackId`;
}

/** A ZodError says what is wrong with the lane's form, a plain error that its points don't fit their target. */
export function parseAutomationLane(value: unknown, context: ParamSpecContext): AutomationLane {
  return requireFittingPoints(automationLaneSchema.parse(value), context);
}

/** As `parseAutomationLane`, but says so when the target can't be automated at all. */
export function parseAutomatableLane(value: unknown, context: ParamSpecContext): AutomationLane {
  const lane = automationLaneSchema.parse(value);
  // Asked before the points are checked, so this message wins over those about order and range.
  if (!isAutomatableTarget(lane.target, context)) {
    throw new Error("automation target is outside the ParamSpec allowlist");
  }
  return requireFittingPoints(lane, context);
}

/**
 * Order is checked before range, so a lane that breaks both rules reports the order. The lane is
 * returned as it came, neither sorted nor clamped.
 */
function requireFittingPoints(lane: AutomationLane, context: ParamSpecContext): AutomationLane {
  if (!pointsAreSorted(lane.points)) {
    throw new Error("automation lane points must be sorted by non-decreasing timeBeats");
  }
  if (!pointValuesWithinSpec(lane, context)) {
    throw new Error("automation lane point values are out of ParamSpec bounds");
  }
  return lane;
}

/**
 * Equal beats are allowed: 0, 1, 1, 2 passes and 2, 1 fails. An empty list counts as sorted.
 */
export function pointsAreSorted(points: readonly AutomationPoint[]): boolean {
  return points.every((point, index) => index === 0 || point.timeBeats >= points[index - 1]!.timeBeats);
}

/**
 * Both bounds are inclusive. A target without a spec gives false even when the lane has no points.
 */
export function pointValuesWithinSpec(lane: AutomationLane, context: ParamSpecContext): boolean {
  const spec = lookupParamSpec(lane.target, context);
  return spec !== undefined && lane.points.every(({ value }) => value >= spec.min && value <= spec.max);
}
