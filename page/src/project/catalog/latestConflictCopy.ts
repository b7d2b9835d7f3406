/*
 * Keeps one record about a conflict copy in localStorage, each new one replacing the last. Reading
 * checks it against the schema, since stored text may be of another shape.
 */
import { z } from "zod";
import { pageLogger } from "../../log/pageLogger.ts";

const latestCopySchema = z.object({
  /** The conflicted project's. */
  projectId: z.string(),
  workingGeneration: z.int().nullable(),
  copyId: z.string(),
  missingSounds: z.array(z.string()),
});
type LatestConflictCopy = z.infer<typeof latestCopySchema>;

const STORAGE_KEY = "ravo.latestConflictCopy";

/** The copy that was made last, also when the window has been closed since. */
export function readLatestConflictCopy(): LatestConflictCopy | null {
  try {
    // A missing key is read as "null", which fails the schema and gives null, as does a record
    // with a wrong field. Text that isn't JSON throws and ends in the catch.
    return latestCopySchema.safeParse(JSON.parse(localStorage.getItem(STORAGE_KEY) ?? "null")).data ?? null;
  } catch {
    return null;
  }
}

export function keepLatestConflictCopy(copy: LatestConflictCopy): void {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(copy));
  } catch (error) {
    pageLogger.warn("[ConflictRecovery] Should the way to the copy fail, it will be made again", error);
  }
}
