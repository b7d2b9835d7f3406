import {
  type AgentRevertCommitted,
  type AgentRevertRequest,
  type AgentRevertResult,
  editsTakenBackBy,
  type LocalMutationResult,
  type MutationImpact,
  notesWrittenBy,
  type OperationMetadata,
  type OperationStatus,
} from "@corvane/agent";
import type { EngineProjectSnapshot, HistoryStepBasis, ProjectOperation } from "@corvane/project-ops";
import { isRecord, pickDefined } from "@corvane/sound-catalog";
import type Database from "better-sqlite3";
import { readLocalMutationReceipt, resolveLocalMutationReceiptInverse } from "../../mutationReceipt.ts";
import type { HistoryStepCache } from "../edits/historyStepCache.ts";
import { playLostSound } from "../edits/lostSounds.ts";
import { statement } from "../statement.ts";
import { withoutTakenBack } from "../sync/carriedSteps.ts";
import { isOfClips } from "../sync/clipHistory.ts";
import type { ReplayedRevert } from "../sync/replayedUndo.ts";
import { withPartsBefore, withPartsByNow } from "../sync/returnedParts.ts";
import { readListableMutationReceipt } from "./agentMutationTurns.ts";
import { AgentRevertRejectedError } from "./agentRevertError.ts";
import { AGENT_REVERT_METADATA_KEY, type AgentRevertMetadata, readAgentRevertMetadata } from "./agentRevertMetadata.ts";
import { findReverted } from "./committedAgentChanges.ts";
import { findLaterCopies } from "./laterCopies.ts";
import { readMovedSounds } from "./movedSounds.ts";
import { readCutsSince } from "./notesInPieces.ts";
import { readNotesSince } from "./notesSince.ts";
import { findCutClips } from "./overwrittenEdits.ts";
import { planRevert, type ResolvedReceipt, toldAsForced } from "./revertPlan.ts";
import { entitiesOf } from "./touchedEntities.ts";
import { type UndoneReceipt, withClipsFound } from "./withoutUndone.ts";

/** Applies the operations as a new mutation under the request's client operation id. There may be none. */
export type CommitRevert = (
  operations: readonly ProjectOperation[],
  metadata: OperationMetadata,
) => Pick<LocalMutationResult, "transition" | "patch" | "operation"> & MutationImpact;

/**
 * The operations that leave all as it would be without these entries, given what they did, the oldest first. Undefined where
 * others' work stands against that.
 */
export type ReplayWithout = (
  entryIds: readonly string[],
  steps: readonly HistoryStepBasis[],
) => ReplayedRevert | undefined;

/** The entry in the operation log that a client operation id leads to. */
interface ReceiptRow {
  readonly id: string;
  readonly client_op_id: string | null;
  readonly local_sequence: number;
  readonly metadata_json: string | null;
  readonly status: OperationStatus;
  readonly is_queued: number;
}

/** Takes back what the agent did. Like `AgentRunRepository`, it prepares no statement before its first use. */
export class AgentRevertRepository {
  readonly db: Database.Database;
  readonly historySteps: HistoryStepCache;

  constructor(db: Database.Database, historySteps: HistoryStepCache) {
    this.db = db;
    this.historySteps = historySteps;
  }

  /** Works on the live snapshot, within the transaction in which that was read. */
  execute(
    request: AgentRevertRequest,
    live: EngineProjectSnapshot,
    commit: CommitRevert,
    replay: ReplayWithout = () => undefined,
    replayNotes: ReplayWithout = () => undefined,
  ): AgentRevertResult {
    this.validateInput(request);
    const { projectId, clientOpId, canonicalReceiptReferences: references, mode } = request;
    const earlier = this.findReceiptRow(projectId, clientOpId);
    if (earlier?.status === "tombstoned") return { status: "retired", clientOpId };
    if (earlier) return this.replay(earlier, request);

    const receipts = references.map((reference) => this.resolveReceipt(projectId, reference));
    if (receipts.some(({ localSequence }, index) => localSequence <= (receipts[index + 1]?.localSequence ?? 0))) {
      throw new AgentRevertRejectedError("Agent revert receipts must be ordered newest-first");
    }
    const undone = this.#findUndone(projectId, receipts.at(-1)!.localSequence);
    const places = [...receipts, ...undone].map(({ localSequence }) => localSequence);
    const cuts = readCutsSince(this, projectId, Math.min(...places) - 1);
    const notes = { read: () => readNotesSince(this, projectId, Math.min(...places)), known: [] };
    let found = live;
    const withSounds = receipts.map((receipt) => {
      const carried = this.#withPartsByNow(found, receipt);
      const { beforeSnapshots: before, afterSnapshots: after } = receipt.inverse;
      found = withPartsBefore(found, { before, after });
      return { ...carried, soundsSince: readMovedSounds(this, live, receipt) };
    });
    const entryIds = references.map((reference) => this.findReceiptRow(projectId, reference)!.id);
    const standing = withoutTakenBack(this, projectId, entryIds);
    const steps = receipts
      .filter((_, index) => standing.includes(entryIds[index]!))
      .map(({ inverse }) => ({ before: inverse.beforeSnapshots, after: inverse.afterSnapshots }));
    const replayed = replay(standing, steps.toReversed());
    const planned = replayed
      ? { ...replayed, status: "planned" as const, leavesNotes: false }
      : planRevert(live, withSounds, undone, request, cuts, notes);
    // Others are told of notes that are taken back, where nothing is left or lost of them, and the id names all of the changes.
    const isWhole = !replayed && planned.status === "planned" && !planned.leavesNotes && mode === "guarded";
    const isNamed = editsTakenBackBy(clientOpId, []).length >= standing.length;
    // Parts that were cut off since have these notes, too, of which that plan knows nothing.
    const isInPieces = planned.status === "planned" && planned.operations.some((op) => writesBeside(steps, op));
    const told = isWhole && isNamed && !isInPieces ? replayNotes(standing, steps.toReversed()) : undefined;
    const plan = told && planned.status === "planned" ? { ...planned, ...told } : planned;
    // Nobody is asked for what is refused also by force.
    const forced =
      plan.status === "conflict"
        ? planRevert(live, withSounds, undone, { ...request, mode: "force" }, cuts, notes)
        : plan;
    if (forced.status === "planned" && playLostSound(this, live, forced.operations)) {
      throw new AgentRevertRejectedError("A recording that this would bring back has been deleted");
    }
    if (plan.status === "conflict") return forced.status === "planned" ? toldAsForced(plan, forced) : plan;

    const laterCopies = findLaterCopies(this, receipts, plan.snapshot);
    const inverses = receipts.map(({ inverse }) => inverse);
    const cutClips = findCutClips(inverses, live, plan.snapshot);
    const left = {
      ...(plan.leavesNotes && { leavesNotes: true as const }),
      ...(laterCopies.length > 0 && { laterCopies }),
      ...(cutClips.length > 0 && { cutClips }),
    };
    const metadata: AgentRevertMetadata = { version: 1, canonicalReceiptReferences: references, mode, ...left };
    // Others may change these clips while it waits. Then it is planned anew, as an undo is, unless it does more than that.
    const isLikeUndo = mode === "guarded" && plan.operations.every((op) => isOfClips(op) && !notesWrittenBy(op));
    const takesBack = replayed || told || isLikeUndo ? standing : [];
    const result = commit(plan.operations, { [AGENT_REVERT_METADATA_KEY]: { ...metadata, takesBack } });
    return {
      status: "reverted",
      revertedReceiptReferences: references,
      affectedEntities: entitiesOf(projectId, result),
      resultingWorkingGeneration: result.transition.resultingWorkingGeneration,
      localOperationId: result.operation.id,
      forced: mode === "force",
      ...left,
      idempotent: false,
      transition: result.transition,
      patch: result.patch,
    };
  }

  /** An earlier revert that still holds, by its client operation id. */
  replayByKey(projectId: string, clientOpId: string): AgentRevertCommitted | null {
    const row = this.findReceiptRow(projectId, clientOpId);
    if (!row || row.status === "tombstoned") return null;
    const revert = readAgentRevertMetadata(parseMetadata(row));
    return revert && this.replay(row, { ...revert, projectId, clientOpId });
  }

  validateInput({ projectId, clientOpId, canonicalReceiptReferences: references, mode }: AgentRevertRequest): void {
    const fault =
      (!projectId && "Agent revert projectId is required") ||
      (!clientOpId && "Agent revert clientOpId is required") ||
      (mode !== "guarded" && mode !== "force" && `Invalid agent revert mode: ${mode}`) ||
      (references.length === 0 && "Agent revert requires at least one canonical receipt reference") ||
      ((new Set(references).size < references.length || references.includes("")) &&
        "Agent revert receipt references must be unique and non-empty");
    if (fault) throw new AgentRevertRejectedError(fault);
  }

  resolveReceipt(projectId: string, reference: string): ResolvedReceipt {
    const row = this.findReceiptRow(projectId, reference);
    if (!row) throw new AgentRevertRejectedError(`Mutation receipt not found: ${reference}`);
    // The entry holds more than this one change: others were merged with it.
    if (row.client_op_id !== reference) {
      throw new AgentRevertRejectedError(`Mutation receipt reference is not canonical: ${reference}`);
    }
    const receipt = readReceipt(reference, row);
    if (!receipt) throw new AgentRevertRejectedError(`Mutation receipt is unavailable: ${reference}`);
    return receipt;
  }

  /** Others may have taken back since what they had done to all of a clip. */
  #withPartsByNow(live: EngineProjectSnapshot, receipt: ResolvedReceipt): ResolvedReceipt {
    const { reference, inverse, meter } = receipt;
    const { beforeSnapshots: before, afterSnapshots: after } = inverse;
    const request = { direction: "undo", clientOpIds: [reference], bases: [{ before, after, meter }] } as const;
    const [basis] = withPartsByNow(this, live, request).bases;
    return withClipsFound(receipt, Object.values(basis.before.clips));
  }

  /** What was taken back since the given place in the log, in the order in which it was, and what had lain under that. */
  #findUndone(projectId: string, since: number): readonly UndoneReceipt[] {
    let start = since;
    const newestFirst = [...findReverted(this, projectId)].reverse().flatMap(([reference, takenBack]) => {
      const row = takenBack.undoneAt > start && this.findReceiptRow(projectId, reference);
      const receipt = row && readReceipt(reference, row);
      if (!receipt) return [];
      start = Math.min(start, receipt.localSequence);
      return { ...receipt, ...takenBack };
    });
    return newestFirst.reverse();
  }

  /** The answer to a revert that was made before, if this is the same one. */
  replay(row: ReceiptRow, request: AgentRevertRequest): AgentRevertCommitted {
    const { projectId, clientOpId, canonicalReceiptReferences: references, mode } = request;
    if (!row.is_queued && row.status !== "confirmed") {
      const name = row.client_op_id ?? row.id;
      throw new AgentRevertRejectedError(`Missing sync outbox for existing clientOpId "${name}"`);
    }
    const metadata = parseMetadata(row);
    const revert = readAgentRevertMetadata(metadata);
    if (revert?.mode !== mode || !haveSameOrder(revert.canonicalReceiptReferences, references)) {
      throw new AgentRevertRejectedError(`Client operation ID already belongs to another mutation: ${clientOpId}`);
    }
    const receipt = readLocalMutationReceipt(metadata);
    if (!receipt) throw new AgentRevertRejectedError(`Agent revert receipt is unavailable: ${clientOpId}`);
    return {
      status: "reverted",
      revertedReceiptReferences: references,
      affectedEntities: entitiesOf(projectId, receipt),
      resultingWorkingGeneration: receipt.resultingWorkingGeneration,
      localOperationId: row.id,
      forced: mode === "force",
      ...pickDefined({ leavesNotes: revert.leavesNotes, laterCopies: revert.laterCopies, cutClips: revert.cutClips }),
      idempotent: true,
    };
  }

  findReceiptRow(projectId: string, clientOpId: string): ReceiptRow | undefined {
    const query = statement<ReceiptRow>(
      this,
      `SELECT log.id, log.client_op_id, log.local_sequence, log.metadata_json, log.status,
         EXISTS (SELECT 1 FROM sync_outbox WHERE operation_id = log.id) AS is_queued
       FROM client_operation_keys AS key JOIN project_operation_log AS log ON log.id = key.operation_id
       WHERE key.project_id = ? AND key.client_op_id = ?`,
    );
    return query.get(projectId, clientOpId);
  }
}

/** Whether it writes notes in a clip that none of the steps has changed. */
function writesBeside(steps: readonly HistoryStepBasis[], op: ProjectOperation): boolean {
  const clipId = notesWrittenBy(op)?.clipId;
  return clipId !== undefined && steps.every(({ after }) => !after.clips[clipId]);
}

function readReceipt(reference: string, row: ReceiptRow): ResolvedReceipt | null {
  const reviewed = readListableMutationReceipt(row.metadata_json);
  if (typeof reviewed === "string") return null;
  const inverse = resolveLocalMutationReceiptInverse(reviewed.receipt);
  return { reference, localSequence: row.local_sequence, inverse, ...reviewed };
}

function parseMetadata({ metadata_json: json }: ReceiptRow): OperationMetadata {
  const metadata = json === null ? {} : JSON.parse(json);
  if (!isRecord(metadata)) throw new AgentRevertRejectedError("Invalid local mutation metadata");
  return metadata;
}

function haveSameOrder(some: readonly string[], others: readonly string[]): boolean {
  return some.length === others.length && some.every((one, index) => one === others[index]);
}
