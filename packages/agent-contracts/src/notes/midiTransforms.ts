/*
 * Sets out what a batch of note transforms may contain: five operations told apart by `op`, each
 * aimed at a whole clip or at a range of beats. The plain object schemas hold the shapes and the
 * bounds of single fields, while rules that compare fields or depend on `op` sit in two refine
 * functions. The schemas for a lone target, a lone operation and the whole input call those same
 * functions, so an operation is judged alike wherever it stands and only the path of its issues
 * differs.
 */
import { z } from "zod";
import { operationList, wholeNumber } from "../bounds.ts";
import { midiMutationBaseSchema } from "./clipAddress.ts";

/**
 * The type system doesn't tie this list to the union of operations below, so a new operation has
 * to be added to both.
 */
export const MIDI_TRANSFORM_OPERATION_OPS = Object.freeze([
  "transpose",
  "quantize",
  "humanize",
  "duplicate_range",
  "delete_range",
] as const);

export const midiTransformAllTargetSchema = z.strictObject({ kind: z.literal("all") });

/** The notes that begin at or after `startBeat` and before `endBeat`. */
export const midiBeatRangeTargetObjectSchema = z.strictObject({
  kind: z.literal("beat_range"),
  startBeat: z.number().min(0),
  endBeat: z.number().min(0),
  expectedNoteCount: wholeNumber.min(0),
});

type MidiBeatRangeTarget = z.infer<typeof midiBeatRangeTargetObjectSchema>;

export const midiBeatRangeTargetSchema = midiBeatRangeTargetObjectSchema.superRefine((target, context) =>
  refineMidiBeatRangeTarget(target, context),
);

/**
 * A range that ends before it starts still passes here, as this union compares no fields. The
 * operations are built on it, so their callers have to run the refinement.
 */
export const midiTransformTargetObjectSchema = z.discriminatedUnion("kind", [
  midiTransformAllTargetSchema,
  midiBeatRangeTargetObjectSchema,
]);

export const midiTransformTargetSchema = midiTransformTargetObjectSchema.superRefine((target, context) => {
  if (target.kind === "beat_range") refineMidiBeatRangeTarget(target, context);
});

export const transposeOperationObjectSchema = z.strictObject({
  op: z.literal("transpose"),
  target: midiTransformTargetObjectSchema,
  semitones: wholeNumber,
});

/**
 * No default is filled in for `strength`: when it is left out, the parsed operation lacks it too.
 */
export const quantizeOperationObjectSchema = z.strictObject({
  op: z.literal("quantize"),
  target: midiTransformTargetObjectSchema,
  gridBeats: z.number().positive(),
  strength: z.number().min(0).max(1).optional(),
});

export const humanizeOperationObjectSchema = z.strictObject({
  op: z.literal("humanize"),
  target: midiTransformTargetObjectSchema,
  seed: wholeNumber,
  timingBeats: z.number().min(0),
  velocityAmount: z.number().min(0),
});

/**
 * Needs a range, so `{ kind: "all" }` fails at `target.kind`. A negative offset is fine; zero is
 * refused in `refineMidiTransformOperation`, not by this shape.
 */
export const duplicateRangeOperationObjectSchema = z.strictObject({
  op: z.literal("duplicate_range"),
  target: midiBeatRangeTargetObjectSchema,
  offsetBeats: z.number(),
});

export const deleteRangeOperationObjectSchema = z.strictObject({
  op: z.literal("delete_range"),
  target: midiBeatRangeTargetObjectSchema,
});

export const midiTransformOperationObjectSchema = z.discriminatedUnion("op", [
  transposeOperationObjectSchema,
  quantizeOperationObjectSchema,
  humanizeOperationObjectSchema,
  duplicateRangeOperationObjectSchema,
  deleteRangeOperationObjectSchema,
]);

type MidiTransformOperation = z.infer<typeof midiTransformOperationObjectSchema>;

export const midiTransformOperationSchema = midiTransformOperationObjectSchema.superRefine((operation, context) =>
  refineMidiTransformOperation(operation, context),
);

export const transformMidiInputSchema = midiMutationBaseSchema
  .extend({ operations: operationList(midiTransformOperationObjectSchema) })
  .superRefine(({ operations }, context) => {
    for (const [index, operation] of operations.entries()) {
      refineMidiTransformOperation(operation, context, ["operations", index]);
    }
  });

export function refineMidiTransformOperation(
  operation: MidiTransformOperation,
  context: z.RefinementCtx,
  pathPrefix: readonly PropertyKey[] = [],
): void {
  if (operation.target.kind === "beat_range") {
    refineMidiBeatRangeTarget(operation.target, context, [...pathPrefix, "target"]);
  }
  // `-0 === 0` holds in JavaScript, so negative zero is refused as well.
  if (operation.op === "duplicate_range" && operation.offsetBeats === 0) {
    context.addIssue({
      code: "custom",
      message: "duplicate_range offsetBeats must be non-zero",
      path: [...pathPrefix, "offsetBeats"],
    });
  }
}

/**
 * Equal bounds fail too: 4 to 4 would hold no note, since the end is exclusive. The prefix puts
 * the issue where the caller's range stands, for example at `operations.1.target.endBeat`.
 */
export function refineMidiBeatRangeTarget(
  target: MidiBeatRangeTarget,
  context: z.RefinementCtx,
  pathPrefix: readonly PropertyKey[] = [],
): void {
  if (target.endBeat > target.startBeat) return;
  context.addIssue({
    code: "custom",
    message: "beat_range must be half-open with endBeat > startBeat",
    path: [...pathPrefix, "endBeat"],
  });
}
