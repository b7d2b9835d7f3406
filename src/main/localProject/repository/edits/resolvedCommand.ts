import {
  type AskedRestore,
  type HistoryRestoreRequest,
  isKeptStep,
  type OperationMetadata,
  planMeterChangeOps,
  type ResolvedCommandOutcome,
  type ResolvedCommandTally,
} from "@corvane/agent";
import {
  type EngineProjectSnapshot,
  extractProjectAssetIdsFromOperations,
  operationRefusal,
  type ProjectOperation,
  swapStepSides,
} from "@corvane/project-ops";
import { RESTORED_REVERT_METADATA_KEY, type RestoredRevert } from "../agent/agentRevertMetadata.ts";
import { recordReferencedAssets } from "../assets/referencedAssetRecords.ts";
import { findOperationByClientOpId } from "../operationLog.ts";
import { withFreeProjectName } from "../projects/projectRename.ts";
import { inTransaction } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { entriesTakenBack } from "../sync/carriedSteps.ts";
import { recordEmptyEntry } from "./emptyEntry.ts";
import { planHistoryCommand } from "./historyPlan.ts";
import { recordNewMutation } from "./localMutation.ts";
import { assertValidOperations } from "./mutationRequest.ts";
import { type MutationBasis, type PreparedMutation, prepareMutation, readMutationBasis } from "./preparedMutation.ts";
import { buildIdempotentLocalMutationResult, findHistoryStep } from "./repeatedMutation.ts";
import { commandMetadata, readTally } from "./resolvedCommandTally.ts";

/** An edit that is said by what it is to achieve: the store finds the operations, on the project as it is by then. */
export type ResolvedCommand =
  | ({ readonly kind: "history.restore" } & HistoryRestoreRequest)
  | {
      readonly kind: "meter.change";
      readonly timeSignature: string;
      /** To be applied after the change, as part of it. */
      readonly followedBy?: readonly ProjectOperation[];
    };

interface ResolvedCommandRequest {
  readonly projectId: string;
  readonly clientOpId: string;
  readonly command: AskedCommand;
}

/** As the page asks for it: a step that the store keeps is only named. */
export type AskedCommand =
  | Exclude<ResolvedCommand, { readonly kind: "history.restore" }>
  | ({ readonly kind: "history.restore" } & AskedRestore);

export const REMEMBERED_OUTCOMES = 1000;

/** A repeated command gets the answer that it got before, also when that was a refusal. */
export function applyResolvedCommand(
  store: LocalProjectStore,
  request: ResolvedCommandRequest,
): ResolvedCommandOutcome {
  const { projectId, clientOpId } = request;
  return inTransaction(store, () => {
    const existing = findOperationByClientOpId(store, projectId, clientOpId);
    if (existing) {
      const applied = buildIdempotentLocalMutationResult(store, existing, clientOpId);
      return { applied, ...readTally(existing.metadata) };
    }
    const key = `${projectId}:${clientOpId}`;
    const remembered = store.resolvedCommandOutcomes.get(key);
    if (remembered) return { applied: null, ...remembered };

    const command = withKeptSteps(store, projectId, request.command);
    if (!command) return { applied: null, ...STEP_GONE };
    if (command.kind === "meter.change") assertValidOperations(command.followedBy ?? []);
    const basis = readMutationBasis(store, projectId);
    const { tally, mutation } = resolveCommand(store, command, basis);
    const revertMetadata = restoredRevertMetadata(command);
    if (!mutation) {
      // The revert had found everything deleted. What an earlier undo brings back is to be revertible again.
      if (revertMetadata && tally.skipped === 0 && !tally.rejected) recordEmptyEntry(store, basis, revertMetadata);
      rememberOutcome(store, key, tally);
      return { applied: null, ...tally };
    }
    if (command.kind === "history.restore") recordRestoredAssets(store, mutation);
    const isUndo = command.kind === "history.restore" && command.direction === "undo";
    const takesBack = command.kind === "history.restore" ? entriesTakenBack(store, projectId, command.clientOpIds) : [];
    const metadata = { ...commandMetadata(tally, isUndo, takesBack), ...revertMetadata };
    const applied = recordNewMutation(store, mutation, { projectId, clientOpId, metadata, guardPolicy: "latest" });
    return { applied, ...tally };
  });
}

/** Null when a step is nowhere to be found. */
function withKeptSteps(store: LocalProjectStore, projectId: string, command: AskedCommand): ResolvedCommand | null {
  if (command.kind !== "history.restore") return command;
  const bases = command.bases.flatMap((basis) => {
    if (!isKeptStep(basis)) return basis;
    const step = findHistoryStep(store, projectId, basis.keptFor);
    return step ? [basis.isTurned ? swapStepSides(step) : step] : [];
  });
  return bases.length === command.bases.length ? { ...command, bases } : null;
}

interface Resolution {
  readonly tally: ResolvedCommandTally;
  /** Absent when there is nothing to store. */
  readonly mutation?: PreparedMutation;
}

/** A refusal is an answer like any other: a request that fails would be sent again and again, and block all later ones. */
function resolveCommand(store: LocalProjectStore, command: ResolvedCommand, basis: MutationBasis): Resolution {
  let planned = NOTHING_DONE;
  try {
    const plan = planCommand(store, command, basis.snapshot);
    const { ops: plannedOps, restored, skipped, meterSkipped, placesTaken, onNewTrack } = plan;
    const ops = withFreeProjectName(store, basis.state.projectId, plannedOps);
    planned = {
      restored,
      skipped,
      meterSkipped,
      ...(placesTaken && { placesTaken }),
      ...(onNewTrack && { onNewTrack }),
    };
    if (ops.length === 0) return { tally: planned };
    return { tally: planned, mutation: prepareMutation(basis, { ops, guardPolicy: "latest" }) };
  } catch (error) {
    const refusal = operationRefusal(error);
    if (!refusal) throw error;
    const { restored, skipped, meterSkipped } = planned;
    return { tally: { restored: 0, skipped: restored + skipped, meterSkipped, rejected: refusal.message } };
  }
}

const NOTHING_DONE: ResolvedCommandTally = { restored: 0, skipped: 0, meterSkipped: 0 };
/** Not remembered: the page may have the step itself, and then sends it. */
const STEP_GONE: ResolvedCommandTally = {
  ...NOTHING_DONE,
  rejected: "The saved record of that change is gone.",
  isStepGone: true,
};

function planCommand(
  store: LocalProjectStore,
  command: ResolvedCommand,
  live: EngineProjectSnapshot,
): ResolvedCommandTally & { readonly ops: readonly ProjectOperation[] } {
  if (command.kind === "history.restore") return planHistoryCommand(store, live, command);
  const ops = [...planMeterChangeOps(live, command.timeSignature), ...(command.followedBy ?? [])];
  return { ...NOTHING_DONE, ops, restored: ops.length > 0 ? 1 : 0 };
}

function restoredRevertMetadata(command: ResolvedCommand): OperationMetadata | null {
  if (command.kind !== "history.restore" || !command.agentRevert) return null;
  const restored: RestoredRevert = { revert: command.agentRevert, direction: command.direction };
  return { [RESTORED_REVERT_METADATA_KEY]: restored };
}

/** What comes back was part of the project, so its assets are known even if nothing else plays them any more. */
function recordRestoredAssets(store: LocalProjectStore, { appliedOps, workingSnapshot, now }: PreparedMutation): void {
  recordReferencedAssets(store, workingSnapshot, extractProjectAssetIdsFromOperations(appliedOps), now);
}

function rememberOutcome(store: LocalProjectStore, key: string, tally: ResolvedCommandTally): void {
  const { resolvedCommandOutcomes: outcomes } = store;
  outcomes.set(key, tally);
  for (const oldest of outcomes.keys()) {
    if (outcomes.size <= REMEMBERED_OUTCOMES) break;
    outcomes.delete(oldest);
  }
}
