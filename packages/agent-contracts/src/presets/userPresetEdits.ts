/*
 * Sets out the input for listing and changing user presets, one strict shape for each `op`. A
 * field that belongs to another operation is refused, not ignored, such as an `id` sent with
 * `list`.
 */
import {
  SYNTH_FACTORY_PRESET_CATEGORY_ORDER,
  stableIdSchema,
  textLength,
  USER_PRESET_ID_PATTERN,
  USER_PRESET_NAME_MAX_LENGTH,
} from "@corvane/sound-catalog";
import { z } from "zod";

/** The ids of factory presets don't match, so none of them can be changed. */
const id = z.string().regex(USER_PRESET_ID_PATTERN);
/**
 * Trimming comes before the length check, so surrounding blanks don't count, a name of blanks
 * alone fails, and the parsed name is the trimmed one.
 */
const name = z
  .string()
  .trim()
  .check(...textLength(1, USER_PRESET_NAME_MAX_LENGTH));
const category = z.enum(SYNTH_FACTORY_PRESET_CATEGORY_ORDER);

export const editUserPresetInputSchema = z.discriminatedUnion("op", [
  z.strictObject({ op: z.literal("list") }),
  z.strictObject({ op: z.literal("save"), trackId: stableIdSchema, name, category: category.optional() }),
  z.strictObject({
    op: z.literal("overwrite"),
    id,
    trackId: stableIdSchema,
    name: name.optional(),
    category: category.optional(),
  }),
  z.strictObject({ op: z.literal("rename"), id, name }),
  z.strictObject({ op: z.literal("duplicate"), id }),
  z.strictObject({ op: z.literal("delete"), id }),
]);

export type EditUserPresetInput = z.infer<typeof editUserPresetInputSchema>;
