/*
 * Defines the calls by which the agent asks for an import, a recording or an export, with one
 * strict object per action and the action as discriminator. Names and beat positions are checked
 * field by field first. A refinement over the whole call then refuses UUIDs used as names and a
 * recording that names its clip in two ways. Names are validated but not rewritten, so later code
 * receives them with any surrounding spaces.
 */
import { textLength } from "@corvane/sound-catalog";
import { z } from "zod";
import { displayNameSchema, nonnegativeFiniteBeatSchema } from "../structure/fields.ts";
import { TOOL } from "../toolNames.ts";

export const MEDIA_ACTION_MAX_DISPLAY_NAME_CHARS = 256;

/** Grid steps in beats, from a whole note down to a thirty-second note. */
export const MEDIA_ACTION_QUANTIZATION_VALUES = Object.freeze([4, 2, 1, 0.5, 0.25, 0.125] as const);

/** What the agent must never send: it names tracks and clips, and the user chooses files, formats and destinations. */
export const MEDIA_ACTION_FORBIDDEN_PUBLIC_INPUT_KEYS = Object.freeze([
  "clipId",
  "trackId",
  "projectId",
  "assetId",
  "uuid",
  "id",
  "path",
  "filePath",
  "sourcePath",
  "outputPath",
  "destinationPath",
  "capturePath",
  "absolutePath",
  "defaultPath",
  "uri",
  "url",
  "expectedProjectRevision",
  "revision",
  "clientOpId",
  "fileName",
  "filename",
  "quality",
  "rangeStartBeat",
  "rangeEndBeat",
  "format",
  "formatHint",
] as const);

/**
 * The lower bound of 0 adds no minimum, so this check contributes just the upper limit to the
 * shared name rules.
 */
const displayName = displayNameSchema.check(...textLength(0, MEDIA_ACTION_MAX_DISPLAY_NAME_CHARS));
const beatPosition = nonnegativeFiniteBeatSchema;

/** No literal, whose failure would hide the faults that only the whole call shows. */
export const quantizationSchema = z
  .number()
  .refine(
    (step) => (MEDIA_ACTION_QUANTIZATION_VALUES as readonly number[]).includes(step),
    "quantization must be a supported musical grid value",
  )
  .meta({ enum: MEDIA_ACTION_QUANTIZATION_VALUES });

export const importAudioInputObjectSchema = z.strictObject({
  action: z.literal("import_audio"),
  trackName: displayName,
  startBeat: beatPosition.optional(),
  clipName: displayName.optional(),
});

/**
 * The one action with two clip fields: clipName points to a clip that exists, newClipName labels
 * one to be created. Quantization is limited to the grid steps, so 0.125 passes and 0.75 does not.
 */
export const recordMidiInputObjectSchema = z.strictObject({
  action: z.literal("record_midi"),
  trackName: displayName,
  clipName: displayName.optional().describe("Existing MIDI clip display name to append into; never a new clip name"),
  newClipName: displayName.optional().describe("Preferred display name for a newly created recorded clip"),
  startBeat: beatPosition.optional(),
  quantize: z.boolean().optional(),
  quantization: quantizationSchema.optional(),
});

export const recordAudioInputObjectSchema = z.strictObject({
  action: z.literal("record_audio"),
  trackName: displayName,
  startBeat: beatPosition.optional(),
  clipName: displayName.optional(),
});

/**
 * The four export actions carry nothing but the action. Being strict, they refuse extras such as a
 * format instead of dropping them silently.
 */
export const exportMidiInputObjectSchema = z.strictObject({ action: z.literal("export_midi") });
export const exportMixInputObjectSchema = z.strictObject({ action: z.literal("export_mix") });
export const exportStemsInputObjectSchema = z.strictObject({ action: z.literal("export_stems") });
export const exportProjectBundleInputObjectSchema = z.strictObject({ action: z.literal("export_project_bundle") });

export const requestMediaActionInputSchema = z
  .discriminatedUnion("action", [
    importAudioInputObjectSchema,
    recordMidiInputObjectSchema,
    recordAudioInputObjectSchema,
    exportMidiInputObjectSchema,
    exportMixInputObjectSchema,
    exportStemsInputObjectSchema,
    exportProjectBundleInputObjectSchema,
  ])
  .superRefine((input, context) => {
    // Not every action has all three keys, hence the cast. An absent key reads as undefined and is
    // skipped by refineDisplayName.
    for (const key of ["trackName", "clipName", "newClipName"]) {
      refineDisplayName((input as Record<string, unknown>)[key], [key], context);
    }
    // This adds to the issues found above, so a UUID in clipName and a second clip name are
    // reported together. The fault is placed on newClipName.
    if (input.action === "record_midi" && input.clipName && input.newClipName) {
      context.addIssue({
        code: "custom",
        path: ["newClipName"],
        message: "clipName and newClipName are mutually exclusive",
      });
    }
  });

export type RequestMediaActionInput = z.infer<typeof requestMediaActionInputSchema>;

/**
 * Takes unknown so that callers can pass an optional field without checking it first; anything but
 * a string is ignored here.
 */
export function refineDisplayName(value: unknown, path: PropertyKey[], context: z.RefinementCtx): void {
  if (typeof value === "string") rejectUuidLike(value, path, context);
}

/**
 * Anchored at both ends, so "Take" followed by a UUID does not match. The third group must start
 * with 1 to 5 and the fourth with 8, 9, a or b. Without the g flag, test() keeps no position
 * between calls, so the shared constant can be reused.
 */
const CANONICAL_UUID = /^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;

/**
 * Trims for the comparison alone and leaves the value untouched. The issue is added to the
 * caller's context under the given path, and nothing is thrown or returned.
 */
export function rejectUuidLike(value: string, path: PropertyKey[], context: z.RefinementCtx): void {
  if (!CANONICAL_UUID.test(value.trim())) return;
  context.addIssue({
    code: "custom",
    path,
    message: `canonical UUID selectors are not public ${TOOL.request_media_action} inputs`,
  });
}
