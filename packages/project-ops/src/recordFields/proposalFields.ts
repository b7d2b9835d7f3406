/*
 * Gives the clip and track tables their shared proposal fields, whose role keeps them out of what
 * contentFields returns.
 */
import type { ProvisionalPreview } from "../records.ts";
import type { FieldTable } from "./fieldTable.ts";

export const PROPOSAL_FIELDS = {
  provisionalRavoscript: "proposal",
  provisionalBaseVersion: "proposal",
  provisionalPatchId: "proposal",
  provisionalCreatedAt: "proposal",
  provisionalAddedLines: "proposal",
  provisionalRemovedLines: "proposal",
} as const satisfies FieldTable<ProvisionalPreview>;
