/*
 * Matches a tool's result to the turn's recorded mutation through the operation ids in its revert
 * record, takes a clip preview from that mutation, and projects the preview's script to notes.
 * Without a match there is no preview, and without a preview the list of notes is empty.
 */
import type { AgentClipPreview, AgentMutationTurn } from "@corvane/agent";
import { type ProjectedNote, projectRavoScriptToNotesWithId } from "@corvane/page/project/read";
import { envelopeOf, listOf, presentText, recordOf } from "./resultData.ts";

/** The clip as one call has left it, found by the receipts that its result names. */
export function findMutationClipPreview(
  turn: AgentMutationTurn | undefined,
  output: unknown,
  toolName: string,
): AgentClipPreview | undefined {
  const envelope = envelopeOf(output);
  if (!turn || envelope?.status !== "success") return undefined;
  const receipts = listOf(recordOf(envelope.revert)?.operationIds).map(presentText);
  const mutation = turn.mutations.find(
    (each) => each.toolName === toolName && receipts.includes(each.receiptReference),
  );
  // A preview with a blank script is passed over, so the first one with text wins, even when it
  // isn't first in the list.
  return mutation?.clipPreviews.find(({ afterRavoscript }) => presentText(afterRavoscript));
}

export const mutationPreviewNotes = (preview: AgentClipPreview | undefined): readonly ProjectedNote[] =>
  preview?.afterRavoscript
    ? projectRavoScriptToNotesWithId(preview.afterRavoscript, preview.trackId, preview.afterTimeSignature || "4/4")
    : [];
