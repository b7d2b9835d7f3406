import {
  type HistoryRestoreRequest,
  type OperationMetadata,
  planMeterChangeOps,
  planRestoreRequest,
  type ResolvedCommandOutcome,
  type ResolvedCommandTally,
} from "@corvane/agent";
import {
  type EngineProjectSnapshot,
  extractProjectAssetIdsFromOperations,
  operationRefusal,
  type ProjectOperation,
} from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import { recordNewMutation } from "./localMutation.ts";
import { assertValidOperations } from "./mutationRequest.ts";
import { findOperationByClientOpId } from "./operationLog.ts";
import { type MutationBasis, type PreparedMutation, prepareMutation, readMutationBasis } from "./preparedMutation.ts";
import { recordReferencedAssets } from "./referencedAssetRecords.ts";
import { buildIdempotentLocalMutationResult } from "./repeatedMutation.ts";
import { inTransaction } from "./statement.ts";
import type { LocalProjectStore } from "./store.ts";

/** An edit that is said by what it is to achieve: the store finds the operations, on the project as it is by then. */
export type ResolvedCommand =
  | ({ readonly kind: "history.restore" } & HistoryRestoreRequest)
  | {
      readonly kind: "meter.change";
      readonly timeSignature: string;
      /** To be applied after the change, as part of it. */
      readonly followedBy?: readonly ProjectOperation[];
    };

export interface ResolvedCommandRequest {
  readonly projectId: string;
  readonly clientOpId: string;
  readonly command: ResolvedCommand;
}

/** Where an entry keeps what its command came to, within its metadata. */
export const RESOLVED_COMMAND_METADATA_KEY = "__resolvedCommand";
export const REMEMBERED_OUTCOMES = 1000;

/** A repeated command gets the answer that it got before, also when that was a refusal. */
export function applyResolvedCommand(
  store: LocalProjectStore,
  request: ResolvedCommandRequest,
): ResolvedCommandOutcome {
  const { projectId, clientOpId, command } = request;
  return inTransaction(store, () => {
    const existing = findOperationByClientOpId(store, projectId, clientOpId);
    if (existing) {
      const applied = buildIdempotentLocalMutationResult(store, existing, clientOpId);
      return { applied, ...readTally(existing.metadata) };
    }
    const key = `${projectId}:${clientOpId}`;
    const remembered = store.resolvedCommandOutcomes.get(key);
    if (remembered) return { applied: null, ...remembered };

    if (command.kind === "meter.change") assertValidOperations(command.followedBy ?? []);
    const { tally, mutation } = resolveCommand(command, readMutationBasis(store, projectId));
    if (!mutation) {
      rememberOutcome(store, key, tally);
      return { applied: null, ...tally };
    }
    if (command.kind === "history.restore") recordRestoredAssets(store, mutation);
    const metadata = { [RESOLVED_COMMAND_METADATA_KEY]: tally };
    const applied = recordNewMutation(store, mutation, { projectId, clientOpId, metadata, guardPolicy: "latest" });
    return { applied, ...tally };
  });
}

export function readTally(metadata: OperationMetadata | undefined): ResolvedCommandTally {
  const stored = metadata?.[RESOLVED_COMMAND_METADATA_KEY];
  const tally = isRecord(stored) ? stored : {};
  const count = (value: unknown) => (typeof value === "number" ? value : 0);
  return {
    restored: count(tally.restored),
    skipped: count(tally.skipped),
    meterSkipped: count(tally.meterSkipped),
  };
}

interface Resolution {
  readonly tally: ResolvedCommandTally;
  /** Absent when there is nothing to store. */
  readonly mutation?: PreparedMutation;
}

/** A refusal is an answer like any other: a request that fails would be sent again and again, and block all later ones. */
function resolveCommand(command: ResolvedCommand, basis: MutationBasis): Resolution {
  let planned = NOTHING_DONE;
  try {
    const { ops, restored, skipped, meterSkipped } = planCommand(command, basis.snapshot);
    planned = { restored, skipped, meterSkipped };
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

function planCommand(
  command: ResolvedCommand,
  live: EngineProjectSnapshot,
): ResolvedCommandTally & { readonly ops: readonly ProjectOperation[] } {
  if (command.kind === "history.restore") return planRestoreRequest(command, live);
  const ops = [...planMeterChangeOps(live, command.timeSignature), ...(command.followedBy ?? [])];
  return { ...NOTHING_DONE, ops, restored: ops.length > 0 ? 1 : 0 };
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
