/*
 * Sets out the input for editing a clip's text, either by replacing passages or by rewriting the
 * whole. Shapes and text lengths are checked first, then each operation by itself, and last the
 * list as a whole, because a full rewrite tolerates no neighbour. The schema for a lone operation
 * shares the check of single operations but can't know about neighbours.
 */
import { textLength } from "@corvane/sound-catalog";
import { z } from "zod";
import { operationList } from "../bounds.ts";
import { midiMutationBaseSchema } from "./clipAddress.ts";

/** The longest clip text that the note engine accepts. */
export const MIDI_MUTATION_MAX_PATCH_TEXT_CHARS = 512_000;

export const patchTextSchema = z.string().check(...textLength(0, MIDI_MUTATION_MAX_PATCH_TEXT_CHARS));

export const nonEmptyPatchTextSchema = z.string().check(...textLength(1, MIDI_MUTATION_MAX_PATCH_TEXT_CHARS));

export const editRavoScriptReplaceOperationObjectSchema = z.strictObject({
  op: z.literal("replace"),
  oldText: nonEmptyPatchTextSchema,
  newText: patchTextSchema,
});

export const editRavoScriptReplaceAllOperationObjectSchema = z.strictObject({
  op: z.literal("replace_all"),
  text: patchTextSchema,
});

export const editRavoScriptOperationObjectSchema = z.discriminatedUnion("op", [
  editRavoScriptReplaceOperationObjectSchema,
  editRavoScriptReplaceAllOperationObjectSchema,
]);

type EditRavoScriptOperation = z.infer<typeof editRavoScriptOperationObjectSchema>;

export const editRavoScriptOperationSchema = editRavoScriptOperationObjectSchema.superRefine((operation, context) =>
  refineEditRavoScriptOperation(operation, context),
);

export const editRavoScriptInputSchema = midiMutationBaseSchema
  .extend({ operations: operationList(editRavoScriptOperationObjectSchema) })
  .superRefine(({ operations }, context) => {
    for (const [index, operation] of operations.entries()) {
      refineEditRavoScriptOperation(operation, context, ["operations", index]);
    }
    // The guard matters: the function refuses every `replace_all` it finds, so without it a lone
    // rewrite, which is legal, would fail.
    if (operations.length > 1) refuseReplaceAllAmongOthers(operations, context);
  });

export function refineEditRavoScriptOperation(
  operation: EditRavoScriptOperation,
  context: z.RefinementCtx,
  pathPrefix: readonly PropertyKey[] = [],
): void {
  // The comparison is exact, so a replacement that changes only case or blanks counts as a change.
  if (operation.op !== "replace" || operation.oldText !== operation.newText) return;
  context.addIssue({
    code: "custom",
    message: "replace is a no-op when oldText equals newText",
    path: [...pathPrefix, "newText"],
  });
}

function refuseReplaceAllAmongOthers(operations: readonly EditRavoScriptOperation[], context: z.RefinementCtx): void {
  const refuse = (op: EditRavoScriptOperation["op"], message: string) => {
    for (const [index, operation] of operations.entries()) {
      if (operation.op === op) context.addIssue({ code: "custom", message, path: ["operations", index] });
    }
  };
  // Without this return, a list of plain replacements would reach the last call below and be
  // refused in full.
  if (operations.every(({ op }) => op !== "replace_all")) return;
  // Two passes over the list, so issues about rewrites come before those about replacements,
  // whatever their positions. The tests rely on this order.
  refuse("replace_all", "replace_all must be the only operation in the call (exclusive full-document rewrite)");
  refuse("replace", "replace_all cannot be combined with other operations");
}
