/*
 * Checks an agent's edits of a track's device and gives them types. Zod first settles the shape by
 * `op` and completes short parameter paths through `fullDevicePath`; rules that span fields or
 * need a parameter's range follow in superRefine. `refineEditDeviceOperation` serves both a lone
 * operation and a whole call, while `refineWithinMutation` adds the parameter tests of a call.
 * Both take a path, so that an issue points into the input from its root.
 */
import { DEVICE_PARAMETER_PATHS, isDeviceParameterPath, stableIdSchema } from "@corvane/sound-catalog";
import { z } from "zod";
import { operationList } from "../bounds.ts";
import { DEVICE_KINDS, fullDevicePath, validateNumericDeviceParam } from "./deviceParameters.ts";
import { devicePatchSchema, validateDeviceApplyPatch } from "./devicePatch.ts";

/**
 * The overwrite has to stand before the refine, or a short path would be refused before it is
 * completed. In set_params two spellings of one parameter fall together under its full path, and
 * the later entry's value wins.
 */
const editDeviceOperationObjectSchema = z.discriminatedUnion("op", [
  z.strictObject({
    op: z.literal("assign"),
    instrumentId: z.string().min(1).optional(),
    presetId: z.string().min(1).optional(),
    deviceKind: z.enum(DEVICE_KINDS).optional(),
  }),
  z.strictObject({
    op: z.literal("set_param"),
    path: z
      .string()
      .min(1)
      .overwrite(fullDevicePath)
      .refine(isDeviceParameterPath, "path must be a DEVICE_PARAMETER_PATHS entry (instrument.<device>.<path>)")
      .meta({ enum: DEVICE_PARAMETER_PATHS }),
    value: z.number(),
  }),
  z.strictObject({
    op: z.literal("set_params"),
    params: z
      .record(z.string().min(1), z.number())
      .overwrite((params) =>
        Object.fromEntries(Object.entries(params).map(([path, value]) => [fullDevicePath(path), value])),
      )
      .refine((params) => Object.keys(params).length > 0, "params must include at least one entry")
      .meta({ minProperties: 1 }),
  }),
  z.strictObject({ op: z.literal("apply_patch"), patch: devicePatchSchema }),
  z.strictObject({ op: z.literal("clear_patch") }),
]);

export type EditDeviceOperation = z.infer<typeof editDeviceOperationObjectSchema>;

/**
 * Used on a lone operation, this tests neither parameter ranges nor the keys of set_params;
 * `editDeviceMutationInputSchema` does both.
 */
export const editDeviceOperationSchemaBase = editDeviceOperationObjectSchema.superRefine((operation, context) =>
  refineEditDeviceOperation(operation, context),
);

export const editDeviceOperationSchema = editDeviceOperationSchemaBase;

export const editDeviceMutationInputSchema = z
  .strictObject({ trackId: stableIdSchema, operations: operationList(editDeviceOperationObjectSchema) })
  .superRefine(({ operations }, context) => {
    // The list holds the unrefined operation schema because the refinements run here, with the
    // index in their path. With the refined schema in the list, the same issues would be added
    // once more.
    for (const [index, operation] of operations.entries()) {
      const path = ["operations", index];
      refineEditDeviceOperation(operation, context, path);
      refineWithinMutation(operation, context, path);
    }
  });

export type EditDeviceMutationInput = z.infer<typeof editDeviceMutationInputSchema>;

function refineEditDeviceOperation(
  operation: EditDeviceOperation,
  context: z.RefinementCtx,
  pathPrefix: readonly PropertyKey[] = [],
): void {
  if (operation.op === "assign") requireAssignedId(operation, context, pathPrefix);
  if (operation.op === "apply_patch") validateDeviceApplyPatch(operation.patch, context, [...pathPrefix, "patch"]);
}

function refineWithinMutation(operation: EditDeviceOperation, context: z.RefinementCtx, path: PropertyKey[]): void {
  switch (operation.op) {
    case "assign":
      // A second time: it is an issue of the operation and one of the call, and callers count on both.
      requireAssignedId(operation, context, path);
      break;
    case "set_param":
      validateNumericDeviceParam(operation.path, operation.value, context, [...path, "value"]);
      break;
    case "set_params":
      // The schema has tested the path of set_param, but the keys of set_params arrive untested,
      // so an unknown one gets its issue here, at its own key.
      for (const [key, value] of Object.entries(operation.params)) {
        const keyPath = [...path, "params", key];
        if (isDeviceParameterPath(key)) validateNumericDeviceParam(key, value, context, keyPath);
        else context.addIssue({ code: "custom", message: `Unknown device parameter path "${key}"`, path: keyPath });
      }
  }
}

function requireAssignedId(
  { instrumentId, presetId }: Extract<EditDeviceOperation, { op: "assign" }>,
  context: z.RefinementCtx,
  path: readonly PropertyKey[],
): void {
  // Either id is enough, deviceKind alone is not. The issue points at instrumentId although
  // presetId would do as well.
  if (instrumentId || presetId) return;
  context.addIssue({
    code: "custom",
    message: "assign requires instrumentId and/or presetId",
    path: [...path, "instrumentId"],
  });
}
