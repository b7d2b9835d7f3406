import type { LocalProjectOperation } from "@corvane/agent";
import {
  type ClipRecord,
  type EngineProjectSnapshot,
  type EntitySnapshots,
  findClip,
  guardedClipFields,
  guardedLane,
  guardedProjectMetadata,
  guardedTrackFields,
  type HistoryStepBasis,
  type ProjectOperation,
  playedInstrument,
  targetsOf,
  valuesEqual,
  withMovedGuard,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { AGENT_REVERT_METADATA_KEY } from "../agent/agentRevertMetadata.ts";
import { isResolvedCommand, RESOLVED_COMMAND_METADATA_KEY } from "../edits/resolvedCommandTally.ts";
import { loadPendingOperations } from "../operationLog.ts";
import { applyOpsToSnapshot } from "../replay.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { replayEntries, stepOf } from "./carriedSteps.ts";
import { piecesOfOthersSince, withSourcesIn } from "./cutPieces.ts";
import { isUndoTold } from "./idleOperation.ts";
import { linesOf } from "./noteLines.ts";
import { rewriteEntry, settleUndoneEntry } from "./rewrittenEntries.ts";

/**
 * What was done and undone before any of it was sent never is: between the two, others would go on from what nobody means to
 * keep. Answers the client operation ids of the entries that have gone.
 */
export function leaveUnsentUndone(
  store: LocalProjectStore,
  former: EngineProjectSnapshot,
  confirmed: EngineProjectSnapshot,
): readonly string[] {
  const { projectId } = confirmed;
  const latest = latestWaitingUndo(store, projectId);
  // All that waits is replayed for it: once for each undo, and not for each edit that comes from others.
  if (!latest || store.weighedUndos.get(projectId) === latest) return [];
  store.weighedUndos.set(projectId, latest);
  const pending = loadPendingOperations(store, projectId);
  const query = statement<{ id: string }>(
    store,
    "SELECT operation_id AS id FROM sync_outbox WHERE project_id = ? AND claimed_at IS NOT NULL",
  );
  const sent = new Set(query.all(projectId).map(({ id }) => id));
  // Others haven't deleted a clip of which they have kept a part.
  const cuts = piecesOfOthersSince(store, projectId, former.revision);
  const parts = cuts.filter(({ id }) => findClip(confirmed, id)).map(({ id }) => id);
  const undone = findUndoneEntries(pending, confirmed, former, sent, withSourcesIn(parts, cuts), former);
  leaveEntries(store, pending, undone, former);
  return pending.flatMap(({ id, clientOpId = id }) => (undone.has(id) ? clientOpId : []));
}

/**
 * The waiting entries that have come to nothing: a later undo has left all that they touched as it was before them. Sent one
 * after the other, they would take away what others have made of it meanwhile. Of those that were sent without an answer,
 * the service may have the edit and still need the undo. Of the `uncut` pieces, another clip shows all that was there.
 * Nobody else has the notes of a clip that has come back without them, and was without them in the `former` snapshot, too.
 */
export function findUndoneEntries(
  pending: readonly LocalProjectOperation[],
  confirmed: EngineProjectSnapshot,
  former: EngineProjectSnapshot,
  unanswered: ReadonlySet<string>,
  uncut: Pick<ReadonlySet<string>, "has">,
  madeOn: EngineProjectSnapshot,
): ReadonlySet<string> {
  const undone = new Set<string>();
  if (!pending.some(takesBack)) return undone;
  const [known, present] = [former, confirmed].map(
    (snapshot) => new Set(entitiesOfProject(snapshot).map(({ id }) => id)),
  );
  /** Whether others have left it as it was: what the service hasn't got yet they can't have deleted. */
  const isLeft = (id: string, wasThere: boolean) =>
    (present!.has(id) || uncut.has(id) || (wasThere && !known!.has(id))) === wasThere;
  const [earlier, there] = [former, confirmed].map(({ clips }) => new Map(clips.map((clip) => [clip.id, clip])));
  const lacksNotes: LacksNotes = (id, entity) => {
    const own = linesOf((entity as Partial<ClipRecord> | undefined)?.ravoscript ?? "");
    const known = [earlier, there].flatMap((clips) => linesOf(clips!.get(id)?.ravoscript ?? ""));
    return there!.has(id) && !new Set(own).isSubsetOf(new Set(known));
  };
  const steps = stepsOn(madeOn, pending);
  let standing: TouchingEntry[] = [];
  for (const entry of pending) {
    const { id, metadata, ops } = entry;
    // It leaves all as it was, and is still to be sent.
    if (isUndoTold(ops)) continue;
    const receipt = readLocalMutationReceipt(metadata);
    // Nobody knows what it has touched, or whether it still has to be sent.
    if (!receipt || unanswered.has(id)) {
      standing = [];
      continue;
    }
    const { beforeSnapshots, afterSnapshots } = receipt.revert;
    const { before, after } = steps.get(id) ?? { before: beforeSnapshots, after: afterSnapshots };
    standing.push({ id, before: entitiesOf(before), after: entitiesOf(after) });
    const together = takesBack(entry) ? takenBackByLast(standing, isLeft, lacksNotes) : [];
    for (const each of together) undone.add(each.id);
    standing = standing.filter((each) => !undone.has(each.id));
  }
  return undone;
}

/** What the entries do since others' work came in underneath, as far as they still apply there. */
function stepsOn(
  confirmed: EngineProjectSnapshot,
  pending: readonly LocalProjectOperation[],
): ReadonlyMap<string, HistoryStepBasis> {
  const receipts = new Map(pending.map(({ id, metadata }) => [id, readLocalMutationReceipt(metadata)?.revert]));
  const steps = new Map<string, HistoryStepBasis>();
  try {
    for (const entry of replayEntries(confirmed, pending)) {
      const recorded = receipts.get(entry.id);
      const sides = recorded && { before: recorded.beforeSnapshots, after: recorded.afterSnapshots };
      steps.set(entry.id, stepOf(entry, sides));
    }
  } catch {
    // Others have changed what the rest was made on.
  }
  return steps;
}

/** Whether the entry may take back others: an undo, or a revert of the agent's work. */
const takesBack = ({ metadata }: LocalProjectOperation) =>
  isResolvedCommand(metadata) || metadata?.[AGENT_REVERT_METADATA_KEY] !== undefined;

/** Settles the entries that have `gone`, and answers the others as if those had never been made. */
export function leaveEntries(
  store: LocalProjectStore,
  pending: readonly LocalProjectOperation[],
  gone: ReadonlySet<string>,
  confirmed: EngineProjectSnapshot,
): readonly LocalProjectOperation[] {
  const left = withoutEntries(pending, gone, confirmed);
  for (const id of gone) settleUndoneEntry(store, id);
  for (const { id, ops } of new Set(left).difference(new Set(pending))) rewriteEntry(store, id, ops);
  return left;
}

/** They expect the versions that those have left. */
function withoutEntries(
  pending: readonly LocalProjectOperation[],
  gone: ReadonlySet<string>,
  confirmed: EngineProjectSnapshot,
): readonly LocalProjectOperation[] {
  if (gone.size === 0) return pending;
  let [found, left] = [confirmed, confirmed];
  return pending.flatMap((entry) => {
    const before = found;
    found = afterEntry(before, entry);
    if (gone.has(entry.id)) return [];
    const ops = entry.ops.map((op) => withMovedGuard(before, left, op));
    left = afterEntry(left, entry);
    return valuesEqual(ops, entry.ops) ? entry : { ...entry, ops };
  });
}

function afterEntry(
  snapshot: EngineProjectSnapshot,
  { ops, operationTime }: LocalProjectOperation,
): EngineProjectSnapshot {
  try {
    return applyOpsToSnapshot(snapshot, ops, operationTime, "latest").snapshot;
  } catch {
    return snapshot;
  }
}

/**
 * The waiting entries that the confirmed snapshot may have: they were sent without an answer, and a copy of the whole project
 * came in place of events since. Every revision that came as an event has left one of its own in the log.
 */
export function unansweredEntries(
  store: LocalProjectStore,
  { projectId, revision }: EngineProjectSnapshot,
): ReadonlySet<string> {
  const query = statement<{ id: string }>(
    store,
    `SELECT entry.id FROM sync_outbox AS outbox JOIN project_operation_log AS entry ON entry.id = outbox.operation_id
     WHERE outbox.project_id = ? AND (outbox.state = 'syncing' OR outbox.attempt_count > 0) AND ? - entry.base_revision > (
       SELECT COUNT(DISTINCT remote_revision) FROM project_operation_log
       WHERE project_id = entry.project_id AND remote_revision > entry.base_revision AND remote_revision <= ?
     )`,
  );
  return new Set(query.all(projectId, revision, revision).map(({ id }) => id));
}

/** Whether others have changed something that the waiting operations change, too, of which some were undone. */
export function mayMeetUndone(
  store: LocalProjectStore,
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): boolean {
  const own = new Set(operations.flatMap(targetsOf).map(({ id }) => id));
  const known = new Set<object>(entitiesOfProject(before));
  const isOwn = ({ id, trackId }: Entity) => own.has(id) || (!!trackId && own.has(trackId));
  const isMet =
    entitiesOfProject(after).some((entity) => !known.has(entity) && isOwn(entity)) ||
    (operations.some(({ type }) => type === "project.update") &&
      !valuesEqual(guardedProjectMetadata(before.project), guardedProjectMetadata(after.project)));
  return isMet && latestWaitingUndo(store, before.projectId) !== undefined;
}

function latestWaitingUndo(store: LocalProjectStore, projectId: string): string | undefined {
  const undo = `SELECT id FROM project_operation_log WHERE project_id = ? AND status = 'pending'
     AND (instr(metadata_json, '"${RESOLVED_COMMAND_METADATA_KEY}"') > 0
       OR instr(metadata_json, '"${AGENT_REVERT_METADATA_KEY}"') > 0) ORDER BY local_sequence DESC LIMIT 1`;
  return statement<{ id: string }>(store, undo).get(projectId)?.id;
}

type Entity = { readonly id: string; readonly trackId?: string | null };

const entitiesOfProject = ({ tracks, clips, automationLanes = [] }: EngineProjectSnapshot): readonly Entity[] => [
  ...tracks,
  ...clips,
  ...automationLanes,
];

interface TouchingEntry {
  readonly id: string;
  readonly before: ReadonlyMap<string, object>;
  readonly after: ReadonlyMap<string, object>;
}

/** Whether a clip is without notes that it has here, and that others haven't taken away. */
type LacksNotes = (id: string, entity: object | undefined) => boolean;

/** Only what a person would notice: an undo needn't write everything as it was stored before. */
function entitiesOf({ tracks, clips, automationLanes, project }: EntitySnapshots): ReadonlyMap<string, object> {
  return new Map<string, object>([
    ...Object.values(tracks).map(
      (track) => [track.id, { colorIndex: 0, ...guardedTrackFields(track), ...playedInstrument(track) }] as const,
    ),
    ...Object.values(clips).map((clip) => [clip.id, guardedClipFields(clip)] as const),
    ...Object.values(automationLanes).map((lane) => [lane.id, guardedLane(lane, Object.values(tracks))] as const),
    ...(project ? [["project", { masterVolumeDb: 0, ...guardedProjectMetadata(project) }] as const] : []),
  ]);
}

/** The last entry with those before it that it takes back; none when something is left of them, or the service may have them. */
function takenBackByLast(
  entries: readonly TouchingEntry[],
  isLeft: (id: string, wasThere: boolean) => boolean,
  lacksNotes: LacksNotes,
): readonly TouchingEntry[] {
  const together: TouchingEntry[] = [];
  const [first, last] = [new Map<string, object | undefined>(), new Map<string, object | undefined>()];
  const madeOrDeleted = new Set<string>();
  for (const entry of entries.toReversed()) {
    const touched = [...new Set([...entry.before.keys(), ...entry.after.keys()])];
    if (together.length > 0 && !touched.some((id) => last.has(id))) continue;
    together.push(entry);
    for (const id of touched) {
      first.set(id, entry.before.get(id));
      if (!last.has(id)) last.set(id, entry.after.get(id));
      if (entry.before.has(id) !== entry.after.has(id)) madeOrDeleted.add(id);
    }
    if (together.length === 1 || ![...last].every(([id, after]) => valuesEqual(first.get(id), after))) continue;
    const isAsBefore = [...madeOrDeleted].every((id) => isLeft(id, first.get(id) !== undefined));
    const isWritten = (id: string) => entries.some((each) => each.after.has(id) && !together.includes(each));
    const isLacking = [...madeOrDeleted].some((id) => lacksNotes(id, last.get(id)) && !isWritten(id));
    return isAsBefore && !isLacking ? together : [];
  }
  return [];
}
