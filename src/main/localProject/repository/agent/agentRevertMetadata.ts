import { revertMode } from "@corvane/agent";
import { z } from "zod";

/** Where an entry of the operation log says that it takes other mutations back, within its metadata. */
export const AGENT_REVERT_METADATA_KEY = "__agentRevert";

const agentRevertMetadataSchema = z.object({
  version: z.literal(1),
  canonicalReceiptReferences: z.array(z.string().min(1)).readonly(),
  mode: revertMode,
  leavesNotes: z.literal(true).optional(),
  laterCopies: z.array(z.string()).readonly().optional(),
  cutClips: z.array(z.string()).readonly().optional(),
});

/** What a revert took back, and how. */
export type AgentRevertMetadata = Readonly<z.infer<typeof agentRevertMetadataSchema>>;

/** Where an entry says that it undoes such a revert, or does it again. */
export const RESTORED_REVERT_METADATA_KEY = "__restoredAgentRevert";

const restoredRevertSchema = z.object({ revert: z.string().min(1), direction: z.enum(["undo", "redo"]) });

export type RestoredRevert = Readonly<z.infer<typeof restoredRevertSchema>>;

export const readRestoredRevert = (metadata: Readonly<Record<string, unknown>>): RestoredRevert | null =>
  restoredRevertSchema.safeParse(metadata[RESTORED_REVERT_METADATA_KEY]).data ?? null;

export function readAgentRevertMetadata(
  metadata: Readonly<Record<string, unknown>> | undefined,
): AgentRevertMetadata | null {
  return agentRevertMetadataSchema.safeParse(metadata?.[AGENT_REVERT_METADATA_KEY]).data ?? null;
}
