/*
 * Describes what a call that edits tracks may contain. Strict objects check each field and refuse
 * unknown keys, and the op value selects which object applies. Two rules that span fields are
 * added as refinements: an update must change something, and it may not set the volume in both
 * units. The refined schemas run them by themselves, whereas code that parses with one of the
 * exported plain object schemas gets field checks only and must call the refine functions itself.
 */
import { z } from "zod";
import { operationList, wholeNumber } from "../bounds.ts";
import { displayNameSchema, expectedVersionSchema } from "./fields.ts";

/** Stands for minus infinity. */
export const EDIT_TRACKS_VOLUME_DB_MIN = -70;
export const EDIT_TRACKS_VOLUME_DB_MAX = 6;

export const trackKindSchema = z.enum(["midi", "audio"]);

export const colorIndexSchema = wholeNumber.min(0).max(7);

/** A position on the studio's fader curve. */
export const volumeSchema = z.number().min(0).max(1);

export const volumeDbSchema = z.number().min(EDIT_TRACKS_VOLUME_DB_MIN).max(EDIT_TRACKS_VOLUME_DB_MAX);

/**
 * Every field is optional, so an empty object passes the shape; requireTrackChange is what refuses
 * it.
 */
export const trackUpdateFieldShape = {
  name: displayNameSchema.optional(),
  colorIndex: colorIndexSchema.optional(),
  volume: volumeSchema.optional(),
  volumeDb: volumeDbSchema.optional(),
  pan: z.number().min(-1).max(1).optional(),
  muted: z.boolean().optional(),
  solo: z.boolean().optional(),
  recordArmed: z.boolean().optional(),
  monitorEnabled: z.boolean().optional(),
};

export const trackUpdateFieldsObjectSchema = z.strictObject(trackUpdateFieldShape);

type TrackUpdateFields = z.infer<typeof trackUpdateFieldsObjectSchema>;

/**
 * The satisfies clause proves that each entry is a real field, not that every field is listed. A
 * field added to the shape but forgotten here would be accepted, yet an update holding only that
 * field would be refused as empty.
 */
export const TRACK_UPDATE_FIELD_KEYS = Object.freeze([
  "name",
  "colorIndex",
  "volume",
  "volumeDb",
  "pan",
  "muted",
  "solo",
  "recordArmed",
  "monitorEnabled",
] as const satisfies (keyof TrackUpdateFields)[]);

/**
 * At most one of the two rules can fire for an input, because setting both volumes already counts
 * as a change.
 */
export const editTracksUpdateFieldsSchema = trackUpdateFieldsObjectSchema.superRefine((fields, context) => {
  rejectMutuallyExclusiveVolume(fields, context);
  requireTrackChange(fields, context, []);
});

export const editTracksOperationObjectSchema = z.discriminatedUnion("op", [
  z.strictObject({
    op: z.literal("create"),
    trackName: displayNameSchema,
    trackKind: trackKindSchema.optional(),
  }),
  z.strictObject({
    op: z.literal("update"),
    trackName: displayNameSchema,
    expectedVersion: expectedVersionSchema.optional(),
    ...trackUpdateFieldShape,
  }),
  z.strictObject({
    op: z.literal("reorder"),
    trackName: displayNameSchema,
    toIndex: wholeNumber.min(0),
    expectedVersion: expectedVersionSchema.optional(),
  }),
  z.strictObject({
    op: z.literal("duplicate"),
    trackName: displayNameSchema,
    name: displayNameSchema.optional(),
    toIndex: wholeNumber.min(0).optional(),
    expectedVersion: expectedVersionSchema.optional(),
  }),
  z.strictObject({
    op: z.literal("delete"),
    trackName: displayNameSchema,
    expectedVersion: expectedVersionSchema.optional(),
  }),
]);

export type EditTracksOperation = z.infer<typeof editTracksOperationObjectSchema>;

export const editTracksOperationSchema = editTracksOperationObjectSchema.superRefine((operation, context) =>
  refineEditTracksOperation(operation, context),
);

/**
 * The list takes the unrefined operation schema, and the rules run once afterwards over all
 * operations. Their issues therefore follow the field issues of the whole list; with the refined
 * schema in the list they would be reported twice.
 */
export const editTracksInputSchema = z
  .strictObject({ operations: operationList(editTracksOperationObjectSchema) })
  .superRefine(({ operations }, context) => {
    for (const [index, operation] of operations.entries()) {
      refineEditTracksOperation(operation, context, ["operations", index]);
    }
  });

export type EditTracksInput = z.infer<typeof editTracksInputSchema>;

export function refineEditTracksOperation(
  operation: EditTracksOperation,
  context: z.RefinementCtx,
  pathPrefix: readonly PropertyKey[] = [],
): void {
  if (operation.op !== "update") return;
  // No single field is at fault when all are absent, so the issue points at op.
  requireTrackChange(operation, context, [...pathPrefix, "op"]);
  rejectMutuallyExclusiveVolume(operation, context, pathPrefix);
}

export function rejectMutuallyExclusiveVolume(
  fields: TrackUpdateFields,
  context: z.RefinementCtx,
  pathPrefix: readonly PropertyKey[] = [],
): void {
  // Tests for undefined, not for falsiness: volume 0 with volumeDb -70 is still a conflict.
  if (fields.volume === undefined || fields.volumeDb === undefined) return;
  context.addIssue({
    code: "custom",
    message: "volume and volumeDb are mutually exclusive",
    path: [...pathPrefix, "volumeDb"],
  });
}

function requireTrackChange(fields: TrackUpdateFields, context: z.RefinementCtx, path: PropertyKey[]): void {
  // False and 0 count as changes, so an update with just muted: false or pan: 0 passes.
  if (TRACK_UPDATE_FIELD_KEYS.some((key) => fields[key] !== undefined)) return;
  context.addIssue({ code: "custom", message: "track update must include at least one updatable field", path });
}
