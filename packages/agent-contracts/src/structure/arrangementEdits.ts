/*
 * Sets out the input for a batch of changes to clips in the arrangement, with one strict shape for
 * each `op`. Shared groups of fields are spread into the shapes, so clips are named in the same
 * way throughout. The one rule that a shape can't express, that a fade change needs at least one
 * fade, is in a refine function that serves both the lone operation and the list. Nothing here
 * compares an operation with the project or with the other operations.
 */
import { z } from "zod";
import { operationList } from "../bounds.ts";
import {
  displayNameSchema,
  expectedVersionSchema,
  finiteNumberSchema,
  nonnegativeFiniteBeatSchema,
  positiveFiniteBeatSchema,
} from "./fields.ts";

export const clipSelectorFields = { trackName: displayNameSchema, clipName: displayNameSchema };

/**
 * Every operation except `create` spreads this and so must send the version it saw. `create` takes
 * only the names, as there is no earlier clip to have a version.
 */
const inspectedClip = { ...clipSelectorFields, expectedVersion: expectedVersionSchema };

/**
 * Source durations must be above zero, whereas a source start, a fade or a crossfade may be
 * exactly zero.
 */
const positiveSeconds = z.number().positive();
const nonnegativeSeconds = z.number().min(0);

/**
 * `op` selects one shape, and issues come from that shape alone. Since the shapes are strict, a
 * field from another operation fails: `move` with `lengthBeats` is refused, although `resize`
 * requires it. Optional fields get no default, so whoever applies the operation must handle their
 * absence.
 */
export const editArrangementOperationObjectSchema = z.discriminatedUnion("op", [
  z.strictObject({
    op: z.literal("create"),
    ...clipSelectorFields,
    startBeat: nonnegativeFiniteBeatSchema,
    lengthBeats: positiveFiniteBeatSchema.optional(),
    contentOffsetBeats: nonnegativeFiniteBeatSchema.optional(),
  }),
  z.strictObject({
    op: z.literal("move"),
    ...inspectedClip,
    startBeat: nonnegativeFiniteBeatSchema,
    contentOffsetBeats: nonnegativeFiniteBeatSchema.optional(),
  }),
  z.strictObject({
    op: z.literal("resize"),
    ...inspectedClip,
    lengthBeats: positiveFiniteBeatSchema,
    contentOffsetBeats: nonnegativeFiniteBeatSchema.optional(),
  }),
  z.strictObject({
    op: z.literal("retarget"),
    ...inspectedClip,
    destinationTrackName: displayNameSchema,
    name: displayNameSchema.optional(),
    startBeat: nonnegativeFiniteBeatSchema.optional(),
    contentOffsetBeats: nonnegativeFiniteBeatSchema.optional(),
  }),
  z.strictObject({ op: z.literal("rename"), ...inspectedClip, name: displayNameSchema }),
  z.strictObject({
    op: z.literal("duplicate"),
    ...inspectedClip,
    destinationTrackName: displayNameSchema.optional(),
    startBeat: nonnegativeFiniteBeatSchema.optional(),
    name: displayNameSchema.optional(),
  }),
  z.strictObject({
    op: z.literal("split"),
    ...inspectedClip,
    splitBeat: positiveFiniteBeatSchema,
    /** Names the piece to the right of the cut. */
    name: displayNameSchema.optional(),
  }),
  z.strictObject({ op: z.literal("delete"), ...inspectedClip }),
  z.strictObject({ op: z.literal("audio_trim_left"), ...inspectedClip, sourceDurationSeconds: positiveSeconds }),
  z.strictObject({ op: z.literal("audio_trim_right"), ...inspectedClip, sourceDurationSeconds: positiveSeconds }),
  z.strictObject({ op: z.literal("audio_slip"), ...inspectedClip, sourceStartSeconds: nonnegativeSeconds }),
  z.strictObject({ op: z.literal("audio_set_gain"), ...inspectedClip, gainDb: finiteNumberSchema }),
  z.strictObject({ op: z.literal("audio_set_reverse"), ...inspectedClip, reversed: z.boolean() }),
  z.strictObject({
    op: z.literal("audio_set_fades"),
    ...inspectedClip,
    fadeInSeconds: nonnegativeSeconds.optional(),
    fadeOutSeconds: nonnegativeSeconds.optional(),
  }),
  z.strictObject({
    op: z.literal("audio_set_crossfade"),
    ...inspectedClip,
    nextClipName: displayNameSchema,
    durationSeconds: nonnegativeSeconds,
  }),
  z.strictObject({ op: z.literal("audio_peak_normalize"), ...inspectedClip }),
]);

export type EditArrangementOperation = z.infer<typeof editArrangementOperationObjectSchema>;

export const editArrangementOperationSchema = editArrangementOperationObjectSchema.superRefine((operation, context) =>
  refineEditArrangementOperation(operation, context),
);

/**
 * The list holds the unrefined shapes, so the loop has to run the fade rule on each operation. The
 * index in the path tells the caller which one failed.
 */
export const editArrangementInputSchema = z
  .strictObject({ operations: operationList(editArrangementOperationObjectSchema) })
  .superRefine(({ operations }, context) => {
    for (const [index, operation] of operations.entries()) {
      refineEditArrangementOperation(operation, context, ["operations", index]);
    }
  });

export function refineEditArrangementOperation(
  operation: EditArrangementOperation,
  context: z.RefinementCtx,
  pathPrefix: readonly PropertyKey[] = [],
): void {
  if (operation.op !== "audio_set_fades") return;
  // Compared with `undefined` and not by truthiness, because zero is a valid fade: `fadeInSeconds:
  // 0` alone passes, while leaving out both fails.
  if (operation.fadeInSeconds !== undefined || operation.fadeOutSeconds !== undefined) return;
  // With both fields missing, neither can be singled out, so the issue points at `op`, for example
  // `operations.2.op` for the third operation.
  context.addIssue({
    code: "custom",
    message: "audio_set_fades must include fadeInSeconds or fadeOutSeconds",
    path: [...pathPrefix, "op"],
  });
}
