import {
  editsTakenBackBy,
  type HistoryRestoreRequest,
  historyMeterOf,
  type LocalProjectOperation,
  mergeHistorySteps,
  reencodeNotes,
} from "@corvane/agent";
import {
  buildHistoryStepBasis,
  type ClipRecord,
  type EngineProjectSnapshot,
  type EntitySnapshots,
  type HistoryMeter,
  type HistoryStepBasis,
  indexById,
  type ProjectMutationResult,
  swapStepSides,
  valuesEqual,
} from "@corvane/project-ops";
import { changedEntityIds, retimedClips } from "../../mutationReceipt.ts";
import { AGENT_REVERT_METADATA_KEY } from "../agent/agentRevertMetadata.ts";
import { RESOLVED_COMMAND_METADATA_KEY } from "../edits/resolvedCommandTally.ts";
import { findOperationByClientOpId } from "../operationLog.ts";
import { applyOpsToSnapshot, pinSnapshotRevision } from "../replay.ts";
import { type Connected, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

/** Entries that waited when others' work came in underneath, and the confirmed snapshot that they were put on then. */
interface CarriedEntries {
  readonly confirmed: EngineProjectSnapshot;
  readonly entries: ReadonlyMap<string, LocalProjectOperation>;
  /** What each entry does there, by its id: worked out for the first undo that asks. */
  steps?: ReadonlyMap<string, HistoryStepBasis>;
  confirmedIds?: ReadonlySet<string>;
}

const MOST_KEPT = 100;

/**
 * An undo step has the project as its edit found it. Once others' work has slipped in underneath, the edit stands on that,
 * and undoing it must lead there: what it found first would take their work away. Kept for as long as there is an undo,
 * which ends with the studio, too.
 */
export class CarriedSteps {
  readonly #projects = new Map<string, readonly CarriedEntries[]>();

  remember(confirmed: EngineProjectSnapshot, waiting: readonly LocalProjectOperation[]): void {
    if (waiting.length === 0) return;
    const entries = indexById(waiting);
    const earlier = this.#projects.get(confirmed.projectId) ?? [];
    const stillNeeded = earlier.filter((each) => each.entries.keys().some((id) => !entries.has(id)));
    this.#projects.set(confirmed.projectId, [...stillNeeded, { confirmed, entries }].slice(-MOST_KEPT));
  }

  has(projectId: string, entryId?: string): boolean {
    return entryId === undefined ? this.#projects.has(projectId) : this.#find(projectId, entryId) !== undefined;
  }

  /** The recorded step as it is by now, if others' work has come in underneath. */
  carryOver(projectId: string, entryId: string, recorded: HistoryStepBasis): HistoryStepBasis {
    const carried = this.#find(projectId, entryId);
    if (!carried) return recorded;
    carried.steps ??= stepsOf(carried);
    carried.confirmedIds ??= entityIdsOf(carried.confirmed);
    const step = carried.steps.get(entryId);
    if (!step) return recorded;
    return carriedOver(recorded, step, carried.confirmedIds);
  }

  #find(projectId: string, entryId: string): CarriedEntries | undefined {
    return this.#projects.get(projectId)?.findLast(({ entries }) => entries.has(entryId));
  }
}

function stepsOf({ confirmed, entries }: CarriedEntries): ReadonlyMap<string, HistoryStepBasis> {
  return new Map(replayEntries(confirmed, entries.values()).map((entry) => [entry.id, stepOf(entry)]));
}

interface ReplayedEntry {
  readonly id: string;
  readonly before: EngineProjectSnapshot;
  readonly after: EngineProjectSnapshot;
  readonly applied: ProjectMutationResult;
}

/** What each entry does on top of the confirmed snapshot and the ones before it. */
export function* replayEntries(
  confirmed: EngineProjectSnapshot,
  entries: Iterable<LocalProjectOperation>,
): Generator<ReplayedEntry, undefined> {
  let before = confirmed;
  for (const { id, ops, operationTime } of entries) {
    const applied = applyOpsToSnapshot(before, ops, operationTime);
    const after = pinSnapshotRevision(applied.snapshot, confirmed.revision);
    yield { id, before, after, applied };
    before = after;
  }
}

/** Also of what the `recorded` step has touched: where others' work has left nothing to do, both sides are the same then. */
export function stepOf(
  { before, after, applied }: ReplayedEntry,
  recorded?: Pick<HistoryStepBasis, "before" | "after">,
): HistoryStepBasis {
  const affected = changedEntityIds(applied, retimedClips(before, after));
  const idsOf = (kind: "tracks" | "clips" | "automationLanes") =>
    Object.keys({ ...recorded?.before[kind], ...recorded?.after[kind] });
  const touched = {
    ...affected,
    trackIds: [...(affected.trackIds ?? []), ...idsOf("tracks")],
    clipIds: [...(affected.clipIds ?? []), ...idsOf("clips")],
    automationLaneIds: [...(affected.automationLaneIds ?? []), ...idsOf("automationLanes")],
  };
  return buildHistoryStepBasis(before, after, touched, historyMeterOf(before, after));
}

/** What the recorded step of the entry has come to there. */
export const carriedStep = (
  recorded: HistoryStepBasis,
  entry: ReplayedEntry,
  confirmedIds: ReadonlySet<string>,
): HistoryStepBasis => carriedOver(recorded, stepOf(entry, recorded), confirmedIds);

/** To tell what others can't have changed, or have deleted. */
export function entityIdsOf({ tracks, clips, automationLanes = [] }: EngineProjectSnapshot): ReadonlySet<string> {
  return new Set([...tracks, ...clips, ...automationLanes].map(({ id }) => id));
}

/** The request with its steps as they are by now, on top of what others had made before they were sent. */
export function withCarriedSteps<Request extends HistoryRestoreRequest>(
  store: LocalProjectStore,
  projectId: string,
  request: Request,
): Request {
  const { clientOpIds, direction } = request;
  if (!clientOpIds || !store.carriedSteps.has(projectId)) return request;
  const entries = entriesOf(store, projectId, clientOpIds);
  const entryAt = (index: number) => entries.get(clientOpIds[index] ?? "");
  const turned = (step: HistoryStepBasis) => (direction === "undo" ? step : swapStepSides(step));
  const steps = request.bases.flatMap((basis, index) => {
    const [entryId, clientOpId] = [entryAt(index), clientOpIds[index]!];
    if (!entryId || !store.carriedSteps.has(projectId, entryId)) return [{ basis, clientOpId }];
    const together = request.bases.filter((_, each) => entryAt(each) === entryId);
    if (together[0] !== basis) return [];
    const recorded = together.length > 1 ? mergeHistorySteps(together) : basis;
    return [{ basis: turned(store.carriedSteps.carryOver(projectId, entryId, turned(recorded))), clientOpId }];
  });
  return {
    ...request,
    bases: steps.map(({ basis }) => basis),
    clientOpIds: steps.map(({ clientOpId }) => clientOpId),
  };
}

/**
 * The entries that an undo or redo of these edits takes back; none where they hold earlier ones, too. Who undoes what was done again
 * takes back both: what was done and undone before it was sent never is.
 */
export function entriesTakenBack(
  store: LocalProjectStore,
  projectId: string,
  clientOpIds: readonly string[] = [],
): readonly string[] {
  const entries = entriesOf(store, projectId, clientOpIds);
  const ids = entries.size === clientOpIds.length ? [...entries.values()] : [];
  const shared = ids.length === 0 ? findSharedEntry(store, projectId, clientOpIds) : undefined;
  if (shared) return clientOpIds.includes(shared.entry.clientOpId ?? "") ? [shared.entry.id, ...shared.undos] : [];
  const takenBackBy = takenBackReader(store);
  return [...new Set([...ids, ...ids.flatMap(takenBackBy).flatMap(takenBackBy)])];
}

export interface SharedEntry {
  readonly entry: LocalProjectOperation;
  /** What has taken back others of its edits. */
  readonly undos: readonly string[];
}

/**
 * The entry that holds these edits and others. What is done with a clip's notes shares one until that is sent, and is undone edit by
 * edit, the latest first.
 */
export function findSharedEntry(
  store: LocalProjectStore,
  projectId: string,
  clientOpIds: readonly string[] = [],
): SharedEntry | undefined {
  const entry = findOperationByClientOpId(store, projectId, clientOpIds[0] ?? "");
  if (!entry) return undefined;
  const query = statement<{ id: string; clientOpId: string }>(
    store,
    `SELECT log.id, key.client_op_id AS clientOpId
     FROM client_operation_keys AS key JOIN project_operation_log AS log ON log.id = key.operation_id
     WHERE key.project_id = ? AND (log.status = 'pending' OR log.remote_revision IS NOT NULL)
       AND key.rowid >= (SELECT MIN(rowid) FROM client_operation_keys WHERE operation_id = ?)`,
  );
  const since = query.all(projectId, entry.id);
  const own = since.flatMap(({ id, clientOpId }) => (id === entry.id ? clientOpId : []));
  if (!clientOpIds.every((id) => own.includes(id)) || own.length === clientOpIds.length) return undefined;
  const takenBackBy = takenBackReader(store);
  const standing = new Set(since.map(({ id }) => id));
  const undos = since.flatMap(({ id, clientOpId }) => {
    const isOfThese = editsTakenBackBy(clientOpId, own).some((each) => own.includes(each));
    // A redo and its undo come to nothing together.
    return isOfThese && !takenBackBy(id).some((each) => standing.has(each)) ? id : [];
  });
  return { entry, undos };
}

/** Tells what an entry takes back, without reading the rest of its metadata, which is by far the larger part. */
export function takenBackReader(store: Connected): (entryId: string) => readonly string[] {
  const query = statement<{ takesBack: string | null }>(
    store,
    `SELECT coalesce(
       json_extract(metadata_json, '$.${RESOLVED_COMMAND_METADATA_KEY}.takesBack'),
       json_extract(metadata_json, '$.${AGENT_REVERT_METADATA_KEY}.takesBack')
     ) AS takesBack
     FROM project_operation_log WHERE id = ?`,
  );
  return (entryId) => JSON.parse(query.get(entryId)?.takesBack ?? "[]");
}

/** Without those that an undo has taken back since: who takes them back once more would do them again. */
export function withoutTakenBack(store: Connected, projectId: string, entryIds: readonly string[]): readonly string[] {
  const query = statement<{ id: string }>(
    store,
    `SELECT id FROM project_operation_log
     WHERE project_id = ? AND status <> 'tombstoned' AND local_sequence > (
       SELECT MIN(local_sequence) FROM project_operation_log WHERE id IN (SELECT value FROM json_each(?))
     ) AND instr(metadata_json, '"takesBack"') > 0 AND json_valid(metadata_json) ORDER BY local_sequence DESC`,
  );
  const takenBackBy = takenBackReader(store);
  const gone = new Set<string>();
  for (const { id } of query.all(projectId, JSON.stringify(entryIds))) {
    if (!gone.has(id)) for (const taken of takenBackBy(id)) gone.add(taken);
  }
  return entryIds.filter((id) => !gone.has(id));
}

/** By client operation id. An entry that holds other edits, too, has no step for these alone, and is left out. */
export function entriesOf(
  store: LocalProjectStore,
  projectId: string,
  clientOpIds: readonly string[],
): ReadonlyMap<string, string> {
  const query = statement<{ clientOpId: string; entryId: string }>(
    store,
    `SELECT client_op_id AS clientOpId, operation_id AS entryId FROM client_operation_keys
     WHERE operation_id IN (
       SELECT operation_id FROM client_operation_keys
       WHERE project_id = ? AND client_op_id IN (SELECT value FROM json_each(?))
     )`,
  );
  const keys = query.all(projectId, JSON.stringify(clientOpIds));
  const asked = new Set(clientOpIds);
  const shared = new Set(keys.flatMap(({ clientOpId, entryId }) => (asked.has(clientOpId) ? [] : entryId)));
  return new Map(keys.flatMap(({ clientOpId, entryId }) => (shared.has(entryId) ? [] : [[clientOpId, entryId]])));
}

/**
 * What the edit has come to with others' work underneath. Where their work made it leave what it had deleted, or bring back
 * what they had, the step stays as it was recorded: undoing it mustn't delete that, nor pass over it without a word. So it
 * does with all that the service lacks, which others can't have changed: what came back is as the last edit had left it.
 */
function carriedOver(
  recorded: HistoryStepBasis,
  found: HistoryStepBasis,
  confirmedIds: ReadonlySet<string>,
): HistoryStepBasis {
  const carried = withoutReturningCuts(recorded, found);
  const known = withSharedPieces(inMeterOf(carried.meter, recorded), carried, confirmedIds);
  const entitiesOf = <Entity extends object>(pick: (side: EntitySnapshots) => ById<Entity>) =>
    entitiesCarriedOver(known, carried, confirmedIds, pick);
  const own = newTracksOf(known, carried);
  // Other tracks have only made room, and go back by themselves.
  const recordedTracks = { ...known.before.tracks, ...known.after.tracks };
  const tracks = entitiesOf(({ tracks }) =>
    Object.fromEntries(Object.entries(tracks).filter(([id]) => Object.hasOwn(recordedTracks, id))),
  );
  const clips = entitiesOf(({ clips }) => clips);
  const lanes = entitiesOf(({ automationLanes }) => automationLanes);
  const side = (name: "before" | "after") => {
    return { ...known[name], ...carried[name], tracks: tracks[name], clips: clips[name], automationLanes: lanes[name] };
  };
  const after = side("after");
  const ownLanes = Object.entries(carried.after.automationLanes).filter(([, lane]) => own[lane.trackId ?? ""]);
  return {
    ...carried,
    before: side("before"),
    after: {
      ...after,
      tracks: { ...after.tracks, ...own },
      automationLanes: { ...after.automationLanes, ...Object.fromEntries(ownLanes) },
    },
  };
}

/** Others have made the same cut: whoever undoes theirs leaves the piece, but for what was done with it along with the cut. */
function withSharedPieces(
  recorded: HistoryStepBasis,
  carried: HistoryStepBasis,
  confirmedIds: ReadonlySet<string>,
): HistoryStepBasis {
  const { before, after } = recorded;
  const isShortened = ({ id, lengthBeats }: ClipRecord) => (after.clips[id]?.lengthBeats ?? lengthBeats) < lengthBeats;
  if (!Object.values(before.clips).some(isShortened)) return recorded;
  const shared = Object.values(carried.before.clips).filter(
    ({ id }) => !before.clips[id] && after.clips[id] && carried.after.clips[id] && confirmedIds.has(id),
  );
  const clips = { ...before.clips, ...Object.fromEntries(indexById(shared)) };
  return shared.length > 0 ? { ...recorded, before: { ...before, clips } } : recorded;
}

/**
 * Others had joined a piece to its clip again, and the edit has cut it off once more, for its notes. The piece stays when the edit
 * is undone, and so does that cut: the clip would sound there, too.
 */
function withoutReturningCuts(recorded: HistoryStepBasis, carried: HistoryStepBasis): HistoryStepBasis {
  const { before, after } = carried;
  const isReturning = (id: string) => !before.clips[id] && recorded.before.clips[id] && recorded.after.clips[id];
  if (!Object.keys(after.clips).some(isReturning)) return carried;
  const clips = Object.values(before.clips).map((clip) => {
    const [earlier, later, left] = [recorded.before, recorded.after, after].map((side) => side.clips[clip.id]);
    if (!left || left.lengthBeats >= clip.lengthBeats || earlier?.lengthBeats !== later?.lengthBeats) return clip;
    const { lengthBeats, version } = left;
    const cut = { ...clip, lengthBeats };
    return valuesEqual({ ...cut, version }, left) ? left : cut;
  });
  return { ...carried, before: { ...before, clips: Object.fromEntries(indexById(clips)) } };
}

/**
 * The tracks that the edit got since others were in its place. One that has come back for it is another matter: the recorded
 * step was about something on it.
 */
function newTracksOf({ before, after }: HistoryStepBasis, carried: HistoryStepBasis): EntitySnapshots["tracks"] {
  const sides = [before, after];
  const onTracks = sides.flatMap((side) => [...Object.values(side.clips), ...Object.values(side.automationLanes)]);
  const known = new Set([...sides.flatMap(({ tracks }) => Object.keys(tracks)), ...onTracks.map((on) => on.trackId)]);
  const isNew = (id: string) => !known.has(id) && !Object.hasOwn(carried.before.tracks, id);
  return Object.fromEntries(Object.entries(carried.after.tracks).filter(([id]) => isNew(id)));
}

type ById<Entity> = Readonly<Record<string, Entity>>;

function entitiesCarriedOver<Entity extends object>(
  recorded: HistoryStepBasis,
  carried: HistoryStepBasis,
  confirmedIds: ReadonlySet<string>,
  entitiesOf: (side: EntitySnapshots) => ById<Entity>,
): { readonly before: ById<Entity>; readonly after: ById<Entity> } {
  const sidesOf = ({ before, after }: HistoryStepBasis) => [before, after].map(entitiesOf);
  const ids = new Set([...sidesOf(recorded), ...sidesOf(carried)].flatMap(Object.keys));
  const versions = [...ids].map((id) => {
    const [earlier, later] = sidesOf(recorded).map((side) => side[id]);
    const [before, after] = sidesOf(carried).map((side) => side[id]);
    if (!earlier && !later) return { id, before, after: before && after };
    // It does nothing any more to what is there still, or what others have made as well.
    if (later && !before && !after && confirmedIds.has(id)) return { id, before, after };
    // It had to leave a piece, and has taken its notes out of that.
    if (earlier && !later && before && after && !valuesEqual(before, after)) return { id, before, after };
    const isKnown = !earlier || confirmedIds.has(id) || (before !== undefined && isOtherPart(earlier, before));
    const isAlike = !earlier === !before && !later === !after && isKnown;
    return isAlike ? { id, before, after } : { id, before: earlier, after: later };
  });
  const side = (name: "before" | "after"): ById<Entity> =>
    Object.fromEntries(versions.flatMap((version) => (version[name] ? [[version.id, version[name]]] : [])));
  return { before: side("before"), after: side("after") };
}

/** Whether others have cut or trimmed the clip. */
const isOtherPart = (one: Partial<ClipRecord>, other: Partial<ClipRecord>) => one.lengthBeats !== other.lengthBeats;

/** The step with its notes as they are written in the meter. */
export function inMeterOf(meter: HistoryMeter | undefined, step: HistoryStepBasis): HistoryStepBasis {
  const side = (name: "before" | "after"): EntitySnapshots => {
    const [from, to] = [step.meter?.[name], meter?.[name]];
    if (!from || !to || from === to) return step[name];
    const clips = Object.values(step[name].clips).map((clip) => {
      return { ...clip, ravoscript: reencodeNotes(clip.ravoscript, from, to) };
    });
    return { ...step[name], clips: Object.fromEntries(indexById(clips)) };
  };
  return { before: side("before"), after: side("after"), ...(meter && { meter }) };
}
