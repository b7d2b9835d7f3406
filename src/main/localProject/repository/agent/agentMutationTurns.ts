/*
 * Turns the logged receipts of finished agent runs into the list of turns that is shown to the
 * user. Rows are read and checked first, then grouped by assistant message. Previews are given
 * their meters over all turns together, while the chance of a revert is judged turn by turn. Two
 * orders run side by side: the judging works from the newest change back, the result lists changes
 * in the order of the query. Both hold the same change objects, which is how previews are found
 * again.
 */
import type { AgentMutationTurn } from "@corvane/agent";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import { type LocalMutationReceipt, resolveLocalMutationReceiptInverse } from "../../mutationReceipt.ts";
import { decodeEntityReferences } from "../records/agentRun.ts";
import { type Connected, statement } from "../statement.ts";
import { type ReviewedReceipt, readReviewedReceipt } from "../sync/carriedReceipts.ts";
import { assignHistoricalClipPreviewMeters, type PreviewedMutation } from "./clipPreviewMeters.ts";
import { buildClipPreviews } from "./clipPreviews.ts";
import { COMMITTED_AGENT_CHANGES, type TakenBack } from "./committedAgentChanges.ts";
import { findGoneEntities } from "./goneEntities.ts";
import { type RememberedLog, readNotesSince } from "./notesSince.ts";
import { rememberOutlooks } from "./rememberedOutlooks.ts";
import type { LoggedReceipt } from "./withoutUndone.ts";

/** What the agent changed, message by message, the newest first, with whether each change can still be taken back. */
export function listMutationTurns(
  connected: RememberedLog,
  projectId: string,
  currentSnapshot: EngineProjectSnapshot,
  reverted: ReadonlyMap<string, TakenBack>,
): AgentMutationTurn[] {
  // The grouping below keeps the order in which messages first appear, so the order of this list
  // decides the order of the turns.
  const all = readChanges(connected, projectId);
  const byReference = new Map(all.map((change) => [change.reference, change]));
  // A reverted reference without a readable change is dropped, as there is no receipt to judge
  // with.
  const undone = [...reverted].flatMap(([reference, takenBack]) => {
    const change = byReference.get(reference);
    return change ? { ...change, ...takenBack } : [];
  });
  const turns = Map.groupBy(all, ({ row }) => row.assistant_message_id);
  const newestFirst = new Map(Array.from(turns, ([messageId, changes]) => [messageId, sortNewestFirst(changes)]));
  const previews = assignHistoricalClipPreviewMeters([...newestFirst.values()].flat(), currentSnapshot);
  // Handed on as a function, so the notes are read only if the judging asks for them. It starts
  // from the earliest undone change that had another made on top before it was undone: one at 3,
  // undone at 6, counts if there is a change at 5. If there is none, Math.min gives Infinity.
  const readNotes = () => {
    const under = undone.filter(({ localSequence: place, undoneAt }) =>
      all.some(({ localSequence }) => place < localSequence && localSequence < undoneAt),
    );
    return readNotesSince(connected, projectId, Math.min(...under.map(({ localSequence }) => localSequence)));
  };
  // One judge and one time serve all turns of the list.
  const judgeTurn = rememberOutlooks(connected, currentSnapshot, undone, Date.now(), readNotes);
  return Array.from(turns, ([assistantMessageId, changes]) => {
    const newestChanges = newestFirst.get(assistantMessageId)!;
    const outlooks = judgeTurn(assistantMessageId, newestChanges);
    // What the turn had made itself is to go when it is taken back.
    const deletedSince = findGoneEntities(newestChanges, currentSnapshot).flatMap(({ entity, isOwn }) =>
      isOwn || entity.deletedName === undefined ? [] : entity,
    );
    // A group is never empty, and its first change belongs to the run that changed the project
    // last. Where several runs answered one message, that run gives the id and the end time.
    const [{ row: newest }] = changes as [AgentChange];
    return {
      assistantMessageId,
      terminalAt: newest.terminal_at,
      runId: newest.run_id,
      mutations: changes.map((change) => ({
        receiptReference: change.reference,
        ordinal: change.row.ordinal,
        toolName: change.row.tool_name,
        ...(change.row.mutation_action && { action: change.row.mutation_action }),
        baseWorkingGeneration: change.receipt.baseWorkingGeneration,
        resultingWorkingGeneration: change.receipt.resultingWorkingGeneration,
        affectedEntityReferences: decodeEntityReferences(change.row.affected_entity_references_json),
        changes: change.changes,
        clipPreviews: previews.get(change)!,
        ...outlooks.get(change.reference)!,
      })),
      ...(deletedSince.length > 0 && { deletedSince }),
    };
  });
}

interface ChangeRow {
  readonly assistant_message_id: string;
  readonly run_id: string;
  /**
   * Can be typed as a number because the query leaves out runs that haven't ended.
   */
  readonly terminal_at: number;
  readonly ordinal: number;
  readonly tool_name: string;
  readonly mutation_action: string | null;
  readonly affected_entity_references_json: string;
  readonly receipt_reference: string;
  readonly local_sequence: number;
  readonly metadata_json: string | null;
}

interface AgentChange extends LoggedReceipt, PreviewedMutation {
  readonly row: ChangeRow;
  readonly receipt: LocalMutationReceipt;
}

/**
 * Of the runs that have come to an end, the one that changed the project last first, each in the order of its steps. Their
 * times don't say that where the clock was set back.
 */
function readChanges(connected: Connected, projectId: string): AgentChange[] {
  // COMMITTED_AGENT_CHANGES has to bring the tables and an open WHERE, as an AND follows it, and
  // the project id is the one parameter. The window puts a run at its latest change: one with
  // changes 2 and 9 comes before one with only 5.
  const query = statement<ChangeRow>(
    connected,
    `SELECT run.assistant_message_id, run.run_id, run.terminal_at, step.ordinal, step.tool_name, step.mutation_action,
       step.affected_entity_references_json, operation.receipt_reference, log.local_sequence, log.metadata_json
     ${COMMITTED_AGENT_CHANGES} AND run.assistant_message_id <> '' AND run.terminal_at IS NOT NULL
     ORDER BY MAX(log.local_sequence) OVER (PARTITION BY run.run_id) DESC, step.ordinal, step.attempt`,
  );
  const skipped: string[] = [];
  const changes = query.all(projectId).flatMap((row) => {
    const listable = readListableMutationReceipt(row.metadata_json);
    // A string is the reason why the row can't be shown. Only that row is lost, and the reasons go
    // into one warning after the loop.
    if (typeof listable === "string") {
      skipped.push(`${row.receipt_reference}: ${listable}`);
      return [];
    }
    const { receipt, meter } = listable;
    const inverse = resolveLocalMutationReceiptInverse(receipt);
    const { changes } = receipt;
    return {
      row,
      receipt,
      reference: row.receipt_reference,
      localSequence: row.local_sequence,
      inverse,
      ...(meter && { meter }),
      changes,
      clipPreviews: buildClipPreviews(inverse),
    };
  });
  if (skipped.length > 0) {
    console.warn(`[local-project] Skipping ${skipped.length} unreadable mutation receipt(s): ${skipped.join("; ")}`);
  }
  return changes;
}

/** The receipt, or why there is none to show. */
export function readListableMutationReceipt(json: string | null): ReviewedReceipt | string {
  let metadata: unknown;
  try {
    // A null column passes through unparsed and is then reported as not being an object.
    metadata = json && JSON.parse(json);
  } catch {
    return "metadata is not valid JSON";
  }
  if (!isRecord(metadata)) return "metadata is not an object";
  return readReviewedReceipt(metadata) ?? "receipt failed validation";
}

function sortNewestFirst(changes: readonly AgentChange[]): AgentChange[] {
  // Sorts a copy: the caller still needs the group in its own order for the result.
  return changes.toSorted((a, b) => b.localSequence - a.localSequence);
}
