import { projectAssetReferenceSchema } from "@corvane/sound-catalog";
import { z } from "zod";
import { audioClipStateV1Schema } from "../audioClipState.ts";
import { uuidSchema } from "../identifiers.ts";
import type { ClipRecord } from "../records.ts";
import { always, type ContentField, contentFields, type FieldRole, filledText, optional } from "./fieldTable.ts";
import { PROPOSAL_FIELDS } from "./proposalFields.ts";

/** No operation could take back a value that a clip didn't have before, unless null takes it away. */
type ClipFields = {
  readonly [Field in keyof Required<ClipRecord>]:
    | FieldRole
    | (undefined extends ClipRecord[Field] ? ContentField & { readonly update: z.ZodNullable } : ContentField);
};

export const CLIP_FIELDS = {
  id: "identity",
  name: always(filledText),
  ravoscript: always(z.string()),
  trackId: always(uuidSchema),
  startBeat: { ...always(z.number().nonnegative()), group: "window" },
  lengthBeats: { ...always(z.number().positive()), group: "window" },
  contentOffsetBeats: { ...always(z.number().nonnegative()), group: "window" },
  asset: { ...optional(projectAssetReferenceSchema), group: "window" },
  audioState: { ...optional(audioClipStateV1Schema), group: "window" },
  version: "clock",
  createdAt: "clock",
  updatedAt: "clock",
  ...PROPOSAL_FIELDS,
} as const satisfies ClipFields;

/** What a clip is made of, wherever it is: copies have it, and comparisons look at it. */
export const CLIP_CONTENT = contentFields(CLIP_FIELDS);

/** All of it that the clip has. */
export function clipContent(clip: ClipRecord): ClipContent {
  const present = CLIP_CONTENT.filter((field) => clip[field] != null).map((field) => [field, clip[field]]);
  return Object.fromEntries(present);
}

type Content = Pick<ClipRecord, (typeof CLIP_CONTENT)[number]>;
type ClipContent = { readonly [Field in keyof Content]: Exclude<Content[Field], null> };
