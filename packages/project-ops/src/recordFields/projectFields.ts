/*
 * Lists how operations may change each field of a project record, and which fields they can't
 * touch. No field has a create form, so formsOf gives an empty shape for "create".
 * buildProjectRecord takes its field names from the same table, so a field added here is also
 * copied there.
 */
import { z } from "zod";
import { wholeNumber } from "../fields.ts";
import type { ProjectMetadataRecord } from "../records.ts";
import { contentFields, type FieldTable, filledText } from "./fieldTable.ts";

const number = z.number().nullable();
const text = z.string().nullable();

/**
 * The name alone refuses null, as a project can't be without one. Key and scale are compared and
 * taken back together, and so are the two loop bounds, but `loopEnabled` stands alone.
 */
export const PROJECT_FIELDS = {
  id: "identity",
  revision: "clock",
  name: { update: filledText },
  description: { update: text },
  tags: { update: z.array(z.string()).nullable() },
  tempo: { update: wholeNumber.nullable() },
  key: { update: text, group: "key" },
  scale: { update: text, group: "key" },
  timeSignature: { update: text },
  loopStart: { update: number, group: "loop" },
  loopEnd: { update: number, group: "loop" },
  loopEnabled: { update: z.boolean().nullable() },
  masterVolumeDb: { update: number },
  quantization: { update: number },
  updatedAt: "clock",
} as const satisfies FieldTable<ProjectMetadataRecord>;

export const PROJECT_CONTENT = contentFields(PROJECT_FIELDS);
