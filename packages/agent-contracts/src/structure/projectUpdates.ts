import { z } from "zod";
import { displayNameSchema, nonnegativeFiniteBeatSchema } from "./fields.ts";

/** Stands for silence. */
export const EDIT_PROJECT_MASTER_VOLUME_DB_MIN = -40;
export const EDIT_PROJECT_MASTER_VOLUME_DB_MAX = 0;

/** A null clears these; for any other field it means no change. */
export const EDIT_PROJECT_CLEARABLE_FIELDS: ReadonlySet<string> = new Set(["description", "tags"]);

export const editProjectUpdatesObjectSchema = z.strictObject({
  name: displayNameSchema.optional(),
  description: z.string().nullable().optional(),
  tags: z.array(z.string()).nullable().optional(),
  tempo: z.number().min(20).max(300).optional(),
  key: z.string().min(1).optional(),
  scale: z.string().min(1).optional(),
  timeSignature: z.string().min(1).optional(),
  quantization: z.number().positive().optional(),
  loopStart: nonnegativeFiniteBeatSchema.optional(),
  loopEnd: nonnegativeFiniteBeatSchema.optional(),
  loopEnabled: z.boolean().optional(),
  masterVolumeDb: z.number().min(EDIT_PROJECT_MASTER_VOLUME_DB_MIN).max(EDIT_PROJECT_MASTER_VOLUME_DB_MAX).optional(),
});

export type EditProjectUpdates = z.infer<typeof editProjectUpdatesObjectSchema>;

export const editProjectInputSchema = z.strictObject({
  updates: z.preprocess(dropUnchangedNullUpdates, editProjectUpdatesObjectSchema.superRefine(refineProjectUpdates)),
});

export type EditProjectInput = z.infer<typeof editProjectInputSchema>;

/** Models send null for the fields that they leave alone, so such a null must not fail the call. */
export function dropUnchangedNullUpdates(updates: unknown): unknown {
  if (typeof updates !== "object" || updates === null || Array.isArray(updates)) return updates;
  // Built from entries: an assignment would turn a key "__proto__" into a prototype, and the strict record would miss it.
  return Object.fromEntries(
    Object.entries(updates).filter(([key, value]) => value !== null || EDIT_PROJECT_CLEARABLE_FIELDS.has(key)),
  );
}

function refineProjectUpdates(updates: EditProjectUpdates, context: z.RefinementCtx): void {
  if (Object.values(updates).every((value) => value === undefined)) {
    context.addIssue({ code: "custom", message: "updates must include at least one property" });
  }
  const { loopStart, loopEnd } = updates;
  if (loopStart !== undefined && loopEnd !== undefined && loopEnd <= loopStart) {
    context.addIssue({
      code: "custom",
      message: "loopEnd must be greater than loopStart when both are supplied",
      path: ["loopEnd"],
    });
  }
}
