/*
 * Accepts a device edit in either of two forms, a list of operations or a one-shot generation
 * workflow. The preprocess step reports the faults, the union yields the parsed value, and
 * `parseAndClassifyEditDeviceInput` tags it with its kind.
 */
import { publicOneShotGenerationRequestSchema, stableIdSchema } from "@corvane/sound-catalog";
import { z } from "zod";
import { type EditDeviceMutationInput, editDeviceMutationInputSchema } from "./deviceEdits.ts";

export const generateSynthOneShotWorkflowSchema = z.strictObject({
  action: z.literal("generate_one_shot"),
  trackId: stableIdSchema,
  oscillator: z.enum(["oscA", "oscB"]),
  request: publicOneShotGenerationRequestSchema,
});

export const editDeviceWorkflowInputSchema = z.strictObject({ workflow: generateSynthOneShotWorkflowSchema });

export type EditDeviceWorkflowInput = z.infer<typeof editDeviceWorkflowInputSchema>;

/** A plain union can't say which field is wrong, so the form that a call means names the faults first. */
export const editDeviceInputSchema = z.preprocess(
  (input, context) => {
    // Object() turns null and undefined into an empty object, so they are measured against the
    // mutation form instead of throwing here.
    const meant = Object.hasOwn(Object(input), "workflow")
      ? editDeviceWorkflowInputSchema
      : editDeviceMutationInputSchema;
    // Only the issues of this parse are used; the input is returned as it came.
    for (const issue of meant.safeParse(input).error?.issues ?? []) context.addIssue({ ...issue });
    return input;
  },
  z.union([editDeviceMutationInputSchema, editDeviceWorkflowInputSchema]),
);

type EditDeviceCall =
  { kind: "mutation"; input: EditDeviceMutationInput } | { kind: "mutation-workflow"; input: EditDeviceWorkflowInput };

/** Throws a ZodError for an input of neither form. */
export function parseAndClassifyEditDeviceInput(input: unknown): EditDeviceCall {
  const parsed = editDeviceInputSchema.parse(input);
  // Both forms are strict objects, so a parsed mutation can't carry a workflow key.
  return "workflow" in parsed ? { kind: "mutation-workflow", input: parsed } : { kind: "mutation", input: parsed };
}
