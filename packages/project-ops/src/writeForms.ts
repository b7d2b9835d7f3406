// What an operation may say about a track or a clip.
import { z } from "zod";
import { wholeNumber } from "./fields.ts";
import { entityVersionSchema, trackKindSchema, uuidSchema } from "./identifiers.ts";
import { CLIP_FIELDS } from "./recordFields/clipFields.ts";
import { filledText, formsOf } from "./recordFields/fieldTable.ts";
import { TRACK_FIELDS } from "./recordFields/trackFields.ts";

export const projectTrackCreateSchema = z
  .strictObject({
    id: uuidSchema,
    ...formsOf(TRACK_FIELDS, "create"),
    /** The notes of the track's first clip. */
    ravoscript: z.string(),
    trackKind: trackKindSchema,
    initialClipId: uuidSchema,
    initialClipLengthBars: wholeNumber.positive(),
  })
  .partial()
  .extend({ name: filledText });

export const projectTrackUpdateSchema = z
  .strictObject({
    ...formsOf(TRACK_FIELDS, "update"),
    /** The version that the caller expects, not one to write. */
    version: entityVersionSchema,
    trackKind: trackKindSchema,
  })
  .partial();

export const projectClipCreateSchema = z
  .strictObject(formsOf(CLIP_FIELDS, "create"))
  .partial()
  .extend({ id: uuidSchema, trackId: uuidSchema });

export const projectClipPatchSchema = z
  .strictObject({ ...formsOf(CLIP_FIELDS, "update"), expectedVersion: entityVersionSchema })
  .partial();
