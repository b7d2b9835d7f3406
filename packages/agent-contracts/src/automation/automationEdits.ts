/*
 * Defines what one call for editing automation may contain: a list of operations, told apart by
 * `op`, each with its own strict set of fields. The lane and point schemas come from the sound
 * catalog and bring their own rules with them.
 */
import {
  AUTOMATION_MAX_POINTS_PER_LANE,
  AUTOMATION_RECORDING_MODES,
  automationCurveSchema,
  automationLaneSchema,
  automationPointSchema,
  stableIdSchema,
} from "@corvane/sound-catalog";
import { z } from "zod";
import { operationList } from "../bounds.ts";

/**
 * The refinement looks at values, not keys, so `{ value: undefined }` is refused just like `{}`.
 * JSON Schema can't express a refinement, hence the separate `minProperties`. Times have no lower
 * bound here.
 */
export const movePointPatchSchema = z
  .strictObject({
    timeBeats: z.number().optional(),
    value: z.number().optional(),
    curveToNext: automationCurveSchema.optional(),
  })
  .refine(
    (patch) => Object.values(patch).some((value) => value !== undefined),
    "move_point.patch must include at least one field",
  )
  .meta({ minProperties: 1 });

/** A point is addressed by its time; whether a lane has it, and takes its value, only the project can tell. */
export const editAutomationOperationSchema = z.discriminatedUnion("op", [
  z.strictObject({ op: z.literal("create_lane"), lane: automationLaneSchema }),
  z.strictObject({ op: z.literal("delete_lane"), laneId: stableIdSchema }),
  z.strictObject({ op: z.literal("set_enabled"), laneId: stableIdSchema, enabled: z.boolean() }),
  z.strictObject({ op: z.literal("set_mode"), trackId: stableIdSchema, mode: z.enum(AUTOMATION_RECORDING_MODES) }),
  z.strictObject({ op: z.literal("add_point"), laneId: stableIdSchema, point: automationPointSchema }),
  z.strictObject({
    op: z.literal("move_point"),
    laneId: stableIdSchema,
    timeBeats: z.number(),
    patch: movePointPatchSchema,
  }),
  z.strictObject({ op: z.literal("delete_point"), laneId: stableIdSchema, timeBeats: z.number() }),
  z.strictObject({
    op: z.literal("replace_points"),
    laneId: stableIdSchema,
    points: z.array(automationPointSchema).max(AUTOMATION_MAX_POINTS_PER_LANE),
  }),
]);

export type EditAutomationOperation = z.infer<typeof editAutomationOperationSchema>;

/**
 * Takes 1 to 64 operations; a fault in the third is reported under the path "operations.2".
 */
export const editAutomationInputSchema = z.strictObject({ operations: operationList(editAutomationOperationSchema) });
