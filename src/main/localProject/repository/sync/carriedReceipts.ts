import { type LocalProjectOperation, readHistoryMeter, withHistoryMeter } from "@corvane/agent";
import {
  buildGuardedProjectInverse,
  buildNormalizedProjectChanges,
  type EngineProjectSnapshot,
  type EntitySnapshots,
  type HistoryMeter,
  type HistoryStepBasis,
  indexById,
  valuesEqual,
} from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import {
  type LocalMutationReceipt,
  readLocalMutationReceipt,
  withLocalMutationReceipt,
} from "../../mutationReceipt.ts";
import { loadPendingOperationsForFold } from "../operationLog.ts";
import { afterCommit, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { carriedStep, entityIdsOf, replayEntries } from "./carriedSteps.ts";

type Metadata = Readonly<Record<string, unknown>>;

/**
 * Where an entry keeps what it has come to since others' work came in underneath: a receipt and a meter, as the entry's own
 * metadata has them. Those stay as they were recorded, since a later rebase asks how the edit had found the project.
 */
export const CARRIED_RECEIPT_METADATA_KEY = "__carriedReceipt";

export interface ReviewedReceipt {
  readonly receipt: LocalMutationReceipt;
  /** Of the project on either side of the mutation, where that is known. */
  readonly meter?: HistoryMeter;
  /** The agent has only asked for it: what it holds was sung or played by the user. */
  readonly isRecording?: boolean;
}

const RECORDING_ACTIONS: readonly unknown[] = ["record_audio", "record_midi"];

/** What the entry did, for whoever reviews it or takes it back; null when no receipt can be read. */
export function readReviewedReceipt(metadata: Metadata): ReviewedReceipt | null {
  const carried = metadata[CARRIED_RECEIPT_METADATA_KEY];
  const latest = isRecord(carried) ? carried : metadata;
  const receipt = readLocalMutationReceipt(latest);
  const meter = readHistoryMeter(latest);
  const isRecording = RECORDING_ACTIONS.includes(metadata.__originatingAction);
  return receipt && { receipt, isRecording, ...(meter && { meter }) };
}

/** Remembers what the waiting entries have come to on a new confirmed snapshot, for whoever takes them back. */
export function rememberCarried(store: LocalProjectStore, confirmed: EngineProjectSnapshot): void {
  const waiting = loadPendingOperationsForFold(store, confirmed.projectId);
  afterCommit(store, () => store.carriedSteps.remember(confirmed, waiting));
  keepAgentReceipts(store, confirmed, waiting);
}

/**
 * Keeps what the agent's waiting changes have come to, also for later sessions: they can be taken back for ever, and what they
 * had found first would then take others' work away.
 */
function keepAgentReceipts(
  store: LocalProjectStore,
  confirmed: EngineProjectSnapshot,
  waiting: readonly LocalProjectOperation[],
): void {
  const ofAgent = waiting.length > 0 ? waitingAgentEntries(store, confirmed.projectId) : new Map<string, Metadata>();
  if (ofAgent.size === 0) return;
  const confirmedIds = entityIdsOf(confirmed);
  const last = waiting.findLastIndex(({ id }) => ofAgent.has(id));
  for (const replayed of replayEntries(confirmed, waiting.slice(0, last + 1))) {
    const metadata = ofAgent.get(replayed.id);
    const recorded = metadata && readLocalMutationReceipt(metadata);
    if (!recorded) continue;
    const { beforeSnapshots: before, afterSnapshots: after } = recorded.revert;
    const recordedMeter = readHistoryMeter(metadata);
    const known = { before, after, ...(recordedMeter && { meter: recordedMeter }) };
    const step = carriedStep(known, replayed, confirmedIds);
    const receipt = { ...recorded, ...reviewOf(step, replayed.after) };
    if (valuesEqual(receipt.revert, readReviewedReceipt(metadata)?.receipt.revert)) continue;
    const carried = withLocalMutationReceipt(step.meter && withHistoryMeter({}, step.meter), receipt);
    statement(
      store,
      `UPDATE project_operation_log SET metadata_json = json_set(metadata_json, '$.${CARRIED_RECEIPT_METADATA_KEY}', json(?))
       WHERE id = ?`,
    ).run(JSON.stringify(carried), replayed.id);
  }
}

/** The metadata of each by its id. The agent's own records say later than the log that a change was made. */
function waitingAgentEntries(store: LocalProjectStore, projectId: string): ReadonlyMap<string, Metadata> {
  const query = statement<{ id: string; metadata_json: string }>(
    store,
    `SELECT id, metadata_json FROM project_operation_log
     WHERE project_id = ? AND status = 'pending' AND json_valid(metadata_json) AND client_op_id IN (
       SELECT operation.idempotency_key
       FROM agent_runs AS run JOIN agent_run_operations AS operation ON operation.run_id = run.run_id
       WHERE run.project_id = ?
     )`,
  );
  return new Map(query.all(projectId, projectId).map(({ id, metadata_json: json }) => [id, JSON.parse(json)]));
}

/** What a receipt says of the step, which leads to the given snapshot. */
function reviewOf(
  { before, after }: HistoryStepBasis,
  reached: EngineProjectSnapshot,
): Pick<LocalMutationReceipt, "changes" | "revert"> {
  // What others' work has left nothing to do with stays out, or their later work on it would stand in the way.
  const changedIn = (kind: "tracks" | "clips" | "automationLanes") =>
    Object.keys({ ...before[kind], ...after[kind] }).filter((id) => before[kind][id] !== after[kind][id]);
  const affected = {
    trackIds: changedIn("tracks"),
    clipIds: changedIn("clips"),
    automationLaneIds: changedIn("automationLanes"),
    projectUpdated: before.project !== undefined,
  };
  const sideOf = ({ project, tracks, clips, automationLanes }: EntitySnapshots): EngineProjectSnapshot => ({
    ...reached,
    project: project ?? reached.project,
    tracks: withVersions(reached.tracks, affected.trackIds, tracks),
    clips: withVersions(reached.clips, affected.clipIds, clips),
    automationLanes: withVersions(reached.automationLanes, affected.automationLaneIds, automationLanes),
  });
  const later = sideOf(after);
  const earlier = withNamedSettings(sideOf(before), later);
  return {
    changes: buildNormalizedProjectChanges(earlier, later),
    revert: buildGuardedProjectInverse(earlier, later, affected),
  };
}

function withVersions<Entity extends { readonly id: string }>(
  entities: readonly Entity[] | undefined,
  ids: readonly string[],
  versions: Readonly<Record<string, Entity>>,
): Entity[] {
  const byId = indexById(entities);
  for (const id of ids) {
    const version = versions[id];
    if (version) byId.set(id, version);
    else byId.delete(id);
  }
  return [...byId.values()];
}

/** An instrument's choice that is carried over writes its settings, also where there are none. No operation removes them again. */
function withNamedSettings(earlier: EngineProjectSnapshot, later: EngineProjectSnapshot): EngineProjectSnapshot {
  const naming = new Set(later.tracks.flatMap(({ id, instrumentSource }) => (instrumentSource ? id : [])));
  const tracks = earlier.tracks.map((track) =>
    naming.has(track.id) && !track.instrumentSource ? { ...track, instrumentSource: {} } : track,
  );
  return { ...earlier, tracks };
}
