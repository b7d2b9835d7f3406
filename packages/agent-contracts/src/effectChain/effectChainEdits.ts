/*
 * Checks the edits of a track's effect chain. The operation schema settles the shape, then
 * `refineOperation` tests each operation against the catalog: its instance id must lead to an
 * effect kind, and that kind decides which presets, params and route are allowed. Each operation
 * is judged by itself, without knowledge of the chain or of the operations before it, so whether
 * an effect is present isn't tested here.
 */
import {
  effectInstanceIdForKind,
  effectKindFromInstanceId,
  effectPresetIdsForKind,
  isEffectPresetId,
  normalizeEffectParams,
  stableIdSchema,
  TRACK_EFFECT_FIELDS,
  TRACK_EFFECT_KINDS,
  type TrackEffectKind,
  trackEffectKindSchema,
  trackTimeEffectRouteSchema,
} from "@corvane/sound-catalog";
import { z } from "zod";
import { operationList, wholeNumber } from "../bounds.ts";

const presetIdSchema = z.string().min(1);

/**
 * An index may equal the number of kinds, as the upper bound is inclusive. Params are loose
 * records here, because their fields depend on a kind that set_params gives only through its
 * instance id.
 */
export const editEffectChainOperationSchema = z.discriminatedUnion("op", [
  z.strictObject({
    op: z.literal("add"),
    kind: trackEffectKindSchema,
    effectInstanceId: stableIdSchema.optional(),
    index: wholeNumber.min(0).max(TRACK_EFFECT_KINDS.length).optional(),
    presetId: presetIdSchema.optional(),
    params: z.record(z.string(), z.unknown()).optional(),
  }),
  z.strictObject({ op: z.literal("remove"), effectInstanceId: stableIdSchema }),
  z.strictObject({
    op: z.literal("reorder"),
    effectInstanceIds: z.array(stableIdSchema).min(1).max(TRACK_EFFECT_KINDS.length),
  }),
  z.strictObject({ op: z.literal("set_bypass"), effectInstanceId: stableIdSchema, bypassed: z.boolean() }),
  z.strictObject({ op: z.literal("set_route"), effectInstanceId: stableIdSchema, route: trackTimeEffectRouteSchema }),
  z.strictObject({ op: z.literal("apply_preset"), effectInstanceId: stableIdSchema, presetId: presetIdSchema }),
  z.strictObject({
    op: z.literal("set_params"),
    effectInstanceId: stableIdSchema,
    params: z
      .record(z.string().min(1), z.unknown())
      .refine((params) => Object.keys(params).length > 0, "set_params.params must include at least one parameter")
      .meta({ minProperties: 1 }),
  }),
]);

export type EditEffectChainOperation = z.infer<typeof editEffectChainOperationSchema>;

export const editEffectChainInputSchema = z
  .strictObject({ trackId: stableIdSchema, operations: operationList(editEffectChainOperationSchema) })
  .superRefine(({ operations }, context) => {
    for (const [index, operation] of operations.entries()) {
      refineOperation(operation, context, ["operations", index]);
    }
  });

function refineOperation(operation: EditEffectChainOperation, context: z.RefinementCtx, path: PropertyKey[]): void {
  const refuse = (message: string, ...field: PropertyKey[]) =>
    context.addIssue({ code: "custom", message, path: [...path, ...field] });
  const refuseUnknownInstance = (id: string, ...field: PropertyKey[]) =>
    refuse(`Unknown effect instance id "${id}" (expected a TrackEffectKind under the flat model)`, ...field);
  const requirePreset = (kind: TrackEffectKind, preset: string) => {
    if (isEffectPresetId(kind, preset)) return;
    // A kind without presets gives an empty list, which the message shows as "none".
    const presets = effectPresetIdsForKind(kind).join(", ") || "none";
    refuse(`Unknown preset "${preset}" for effect kind "${kind}". There are: ${presets}`, "presetId");
  };
  const requireParams = (kind: TrackEffectKind, params: Record<string, unknown>) =>
    validateEffectParamsForKind(kind, params, context, [...path, "params"]);

  if (operation.op === "add") {
    // An add may omit its id; the one that belongs to the kind then stands in for the test below.
    // The default is not written into the operation.
    const { kind, effectInstanceId = effectInstanceIdForKind(kind), presetId, params } = operation;
    if (effectKindFromInstanceId(effectInstanceId) !== kind) {
      refuse(
        `effectInstanceId "${effectInstanceId}" must match kind "${kind}" under the flat unique-kind model`,
        "effectInstanceId",
      );
    }
    if (presetId !== undefined) requirePreset(kind, presetId);
    if (params !== undefined) requireParams(kind, params);
    return;
  }
  if (operation.op === "reorder") {
    // Every unknown id gets its own issue at its place in the list. Duplicates and missing ids
    // pass.
    for (const [index, id] of operation.effectInstanceIds.entries()) {
      if (!effectKindFromInstanceId(id)) refuseUnknownInstance(id, "effectInstanceIds", index);
    }
    return;
  }
  const kind = effectKindFromInstanceId(operation.effectInstanceId);
  if (!kind) {
    refuseUnknownInstance(operation.effectInstanceId, "effectInstanceId");
    // Without a kind the tests below have nothing to look up, so the unknown id remains the one
    // issue added here. For remove and set_bypass a known id is all that is asked.
    return;
  }
  // The catalog decides: a kind takes a route if its fields include one. The kinds in the message
  // are written out by hand, so they have to follow a change in the catalog.
  if (operation.op === "set_route" && !Object.hasOwn(TRACK_EFFECT_FIELDS[kind], "route")) {
    refuse(`set_route is only valid for chorus/delay/reverb (got ${kind})`, "route");
  }
  if (operation.op === "apply_preset") requirePreset(kind, operation.presetId);
  if (operation.op === "set_params") requireParams(kind, operation.params);
}

/**
 * Tests params by letting the catalog normalize them and turning what it throws into issues. `{
 * drive: 1, cutoffHz: 10, tone: 1 }` for a filter gives one issue at `cutoffHz` and one for both
 * unknown keys, "drive, tone", at the params themselves.
 */
export function validateEffectParamsForKind(
  kind: TrackEffectKind,
  params: unknown,
  context: z.RefinementCtx,
  pathPrefix: readonly PropertyKey[] = [],
): void {
  try {
    // The normalized result is dropped; the operation keeps the params as they were sent.
    normalizeEffectParams(kind, params);
  } catch (error) {
    // Anything but a ZodError is no fault of the input, so it goes on to the caller instead of
    // becoming an issue.
    if (!(error instanceof z.ZodError)) throw error;
    for (const issue of error.issues) {
      const message =
        issue.code === "unrecognized_keys"
          ? `Unknown ${kind} effect param key "${issue.keys.join(", ")}". There are: ${Object.keys(TRACK_EFFECT_FIELDS[kind]).join(", ")}`
          : issue.message;
      context.addIssue({ code: "custom", message, path: [...pathPrefix, ...issue.path] });
    }
  }
}
