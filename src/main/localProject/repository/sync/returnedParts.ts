import {
  type HistoryRestoreRequest,
  type LocalProjectOperation,
  normalizeHistoryMeter,
  takeBackBesideOthers,
} from "@corvane/agent";
import {
  type ClipRecord,
  clipsCollide,
  type EngineProjectSnapshot,
  findClip,
  type HistoryStepBasis,
  indexById,
  orderIntoFreeSlots,
  type ProjectOperation,
  selectById,
  targetsOf,
} from "@corvane/project-ops";
import { readAgentRevertMetadata } from "../agent/agentRevertMetadata.ts";
import { readCutsSince } from "../agent/notesInPieces.ts";
import { isResolvedCommand, RESOLVED_COMMAND_METADATA_KEY, takesWorkBack } from "../edits/resolvedCommandTally.ts";
import { findOperationByClientOpId } from "../operationLog.ts";
import { type Connected, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { idsMadeByOthersSince } from "./acceptedOperations.ts";
import { afterOps } from "./carriedCuts.ts";
import { areOfOneClip, clipBefore, newSince, placeOf, showSamePart } from "./cutPieces.ts";
import { takesPiecesAlong } from "./followClip.ts";
import { linesOf } from "./noteLines.ts";
import {
  changedClips,
  changeOf,
  changesTakenBackSince,
  followEdit,
  type SharedChange,
  sharedChanges,
} from "./sharedChanges.ts";

// One person takes back what was done to all of a clip, and another one has cut a part off that, or takes back that it was deleted.
// Whoever comes second has the part follow.

/** Tells what parts of clips would be, had they been there when the changes were made. */
function follower(store: Connected, { projectId, project }: EngineProjectSnapshot) {
  let cuts: ReturnType<typeof readCutsSince> | undefined;
  return (part: ClipRecord, edits: readonly (readonly SharedChange[])[]): ClipRecord =>
    edits.reduce((found, changes) => {
      cuts ??= readCutsSince(store, projectId, 0);
      return followEdit(found, changes, cuts, project.tempo);
    }, part);
}

/**
 * Tells of a part whether these edits, or what they take back or do again, went for it: it was changed, or the clip that it was in
 * then. One that lay beside that, or that others had deleted, was left as it is.
 */
function reachedBy(store: LocalProjectStore, projectId: string, clientOpIds: readonly string[]) {
  const query = statement<{ place: number; ops_json: string }>(
    store,
    `WITH RECURSIVE edits (id) AS (
       SELECT operation_id FROM client_operation_keys
       WHERE project_id = ? AND client_op_id IN (SELECT value FROM json_each(?))
       UNION
       SELECT earlier.value FROM edits JOIN project_operation_log AS entry ON entry.id = edits.id,
         json_each(entry.metadata_json, '$.${RESOLVED_COMMAND_METADATA_KEY}.takesBack') AS earlier
     )
     SELECT local_sequence AS place, ops_json FROM project_operation_log WHERE id IN (SELECT id FROM edits)`,
  );
  const edits = query.all(projectId, JSON.stringify(clientOpIds)).map(({ place, ops_json }) => {
    return { changed: changedClips(JSON.parse(ops_json)), cutsSince: readCutsSince(store, projectId, place) };
  });
  return (partId: string) => edits.some(({ changed, cutsSince }) => changed.has(clipBefore(cutsSince, partId)));
}

type Sides = Pick<HistoryStepBasis, "before" | "after">;

/** What an edit had found of the clips that nobody has moved since, brought back, or set the sound of. */
const partsAsLeft = (live: EngineProjectSnapshot, { before, after }: Sides): readonly ClipRecord[] =>
  Object.values(before.clips).filter(({ id }) => {
    const [left, present] = [after.clips[id], findClip(live, id)];
    return left && present ? !takesPiecesAlong(left, present) : !left && !present;
  });

/** The project with those clips as the edit had found them, for what is taken back after it. */
export function withPartsBefore(live: EngineProjectSnapshot, edit: Sides): EngineProjectSnapshot {
  const parts = indexById(partsAsLeft(live, edit));
  return { ...live, clips: [...live.clips.filter(({ id }) => !parts.has(id)), ...parts.values()] };
}

/** The undo of a deletion or a move, with each part of a clip as it would be by now. */
export function withPartsByNow<Request extends HistoryRestoreRequest>(
  store: Connected,
  live: EngineProjectSnapshot,
  request: Request,
): Request {
  const [basis] = request.bases;
  if (!basis || request.direction !== "undo" || request.bases.length > 1) return request;
  const { before, after } = basis;
  const away = partsAsLeft(live, basis).filter((part) => {
    const left = after.clips[part.id];
    return !left || takesPiecesAlong(left, part);
  });
  const edit = away.length > 0 ? placeOf(store, live.projectId, request.clientOpIds?.[0]) : undefined;
  if (!edit) return request;
  const follow = follower(store, live);
  const takenBack = changesTakenBackSince(store, live, edit.revision);
  const parts = indexById(away.map((part) => follow(part, takenBack(part.id))));
  const clips = { ...before.clips, ...Object.fromEntries(parts) };
  return { ...request, bases: [{ ...basis, before: { ...before, clips } }] };
}

/**
 * The steps with the parts of their clips that weren't there at the edits: they were cut off since, or have come back. What was done to
 * all of a clip is taken back in them, or done again, and so are its notes.
 */
export function withPartsSince<Request extends HistoryRestoreRequest>(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  request: Request,
): Request {
  const isUndo = request.direction === "undo";
  /** What the steps that come before leave in the parts. */
  const states = new Map<string, ClipRecord>();
  const withParts = (basis: HistoryStepBasis, index: number): HistoryStepBasis => {
    const [from, to] = isUndo ? [basis.after.clips, basis.before.clips] : [basis.before.clips, basis.after.clips];
    const changes = Object.values(from).flatMap((clip) => changeOf(clip, to[clip.id]));
    const written = Object.values(from).filter((clip) => {
      const [present, reached] = [findClip(live, clip.id), to[clip.id]];
      const isWritten = reached !== undefined && reached.ravoscript !== clip.ravoscript && isInMeterOf(live, basis);
      // One that still shows the same part has all of its notes.
      return isWritten && !(present && showSamePart(present, clip));
    });
    const clientOpId = request.clientOpIds?.[index] ?? "";
    const edit = changes.length + written.length > 0 ? placeOf(store, live.projectId, clientOpId) : undefined;
    if (!edit) return basis;
    const cuts = readCutsSince(store, live.projectId, 0);
    const known = new Set(cuts.flatMap(({ id, sourceId }) => [id, sourceId]));
    const isNew = newSince(store, live.projectId, edit);
    const isReached = reachedBy(store, live.projectId, [clientOpId]);
    // Others had cut some off before it was sent. What was written together has no step that tells of them.
    const writtenAlong = changedClips(findOperationByClientOpId(store, live.projectId, clientOpId)?.ops ?? []);
    const isUnknown = (id: string) => isNew(id) || writtenAlong.has(id);
    const meter = normalizeHistoryMeter(live.project.timeSignature);
    const [left, reached] = [{ ...from }, { ...to }];
    for (const present of live.clips) {
      const { id } = present;
      if (!known.has(id) || from[id] || to[id]) continue;
      const part = states.get(id) ?? present;
      const clip = written.find((each) => areOfOneClip(each.id, id, cuts));
      const ravoscript = clip
        ? takeBackBesideOthers(to[clip.id]!.ravoscript, clip.ravoscript, part.ravoscript, meter)
        : part.ravoscript;
      const own = changes.filter(([each]) => areOfOneClip(each.id, id, cuts));
      const followed = followEdit(part, own, cuts, live.project.tempo);
      if ((followed === part && ravoscript === part.ravoscript) || !isUnknown(id) || !isReached(id)) continue;
      left[id] = part;
      reached[id] = { ...followed, ravoscript };
      states.set(id, reached[id]);
    }
    const [before, after] = isUndo ? [reached, left] : [left, reached];
    return { ...basis, before: { ...basis.before, clips: before }, after: { ...basis.after, clips: after } };
  };
  const bases = [...request.bases];
  const inOrder = [...bases.entries()];
  for (const [index, basis] of isUndo ? inOrder.toReversed() : inOrder) bases[index] = withParts(basis, index);
  return { ...request, bases };
}

function isInMeterOf({ project }: EngineProjectSnapshot, { meter }: HistoryStepBasis): boolean {
  const present = normalizeHistoryMeter(project.timeSignature);
  return meter?.before === present && meter.after === present;
}

/** Whether a part of a clip may come back on the one side, while all of that is changed on the other. */
export function mustTakeReturnedPartsAlong(
  before: EngineProjectSnapshot,
  confirmed: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
): boolean {
  const areRelated = (made: readonly Content[], changed: () => readonly ClipRecord[]) =>
    made.length > 0 && !contentsOf(made).isDisjointFrom(contentsOf(changed()));
  const isChangedThere = (clip: ClipRecord) => {
    const earlier = findClip(before, clip.id);
    return earlier !== undefined && earlier !== clip && takesPiecesAlong(earlier, clip);
  };
  const theirs = confirmed.clips.filter(({ id }) => !findClip(before, id));
  const mine = ops.flatMap((op) => (op.type === "clip.create" ? op.clip : []));
  return (
    areRelated(theirs, () => selectById(before.clips, [...changedClips(ops)])) ||
    areRelated(mine, () => confirmed.clips.filter(isChangedThere))
  );
}

type Content = Partial<Pick<ClipRecord, "asset" | "ravoscript">>;

const contentsOf = (clips: readonly Content[]): ReadonlySet<string> =>
  new Set(clips.flatMap(({ asset, ravoscript = "" }) => asset?.assetId ?? linesOf(ravoscript)));

/**
 * What a waiting entry comes to where others have taken back what was done to all of a clip, while it brings a part of that back, or
 * the other way round.
 */
export function withReturnedPartsAlong(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  entry: LocalProjectOperation,
  ops: readonly ProjectOperation[],
): readonly ProjectOperation[] {
  const { clientOpId = entry.id, metadata } = entry;
  if (!isResolvedCommand(metadata) && !takesWorkBack(metadata)) return ops;
  const isReturning = ops.some((op) => op.type === "clip.create");
  const reached = afterOps(live, ops);
  const mine = sharedChanges(live, reached, ops);
  if (!isReturning && mine.length === 0) return ops;

  const follow = follower(store, live);
  const takenBack = changesTakenBackSince(store, live, entry.baseRevision);
  const placeIn = ({ trackId, startBeat, lengthBeats, audioState }: ClipRecord) => {
    return { trackId, startBeat, ...(audioState && { lengthBeats, audioState }) };
  };
  const undone = readAgentRevertMetadata(metadata)?.canonicalReceiptReferences;
  const isReached = reachedBy(store, live.projectId, undone ?? [clientOpId]);
  const own = new Set(ops.flatMap(targetsOf).map(({ id }) => id));
  const returned = [...idsMadeByOthersSince(store, entry).difference(own)].filter(isReached);
  const moved = selectById(live.clips, returned).flatMap((part) => {
    const followed = follow(part, [mine]);
    return followed === part ? [] : followed;
  });
  return [
    ...ops.map((op) => {
      if (op.type !== "clip.create") return op;
      const part = op.clip as ClipRecord;
      const followed = follow(part, takenBack(part.id));
      return followed === part ? op : { ...op, clip: { ...op.clip, ...placeIn(followed) } };
    }),
    ...orderIntoFreeSlots(moved, reached.clips, clipsCollide).map((part): ProjectOperation => {
      return { type: "clip.update", clipId: part.id, patch: placeIn(part) };
    }),
  ];
}
