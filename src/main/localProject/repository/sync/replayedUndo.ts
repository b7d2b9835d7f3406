import {
  type HistoryRestoreRequest,
  type LocalProjectOperation,
  mergeHistorySteps,
  normalizeHistoryMeter,
  planRestoreRequest,
  uncoveredFades,
} from "@corvane/agent";
import {
  AUDIO_CLIP_TIME_EPSILON_SECONDS,
  audioSourceHandles,
  type ClipRecord,
  createdIds,
  type EngineProjectSnapshot,
  findClip,
  guardedClipFields,
  guardedProjectMetadata,
  type HistoryStepBasis,
  isDeletion,
  isValidAudioCrossfade,
  type ProjectOperation,
  selectById,
  targetsOf,
  valuesEqual,
  withoutGuardVersion,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { readTakenBack } from "../edits/resolvedCommandTally.ts";
import { loadPendingOperationsForFold } from "../operationLog.ts";
import { requireProjectState } from "../projectStateRows.ts";
import type { LocalProjectStore } from "../store.ts";
import { afterOps, playSamePart } from "./carriedCuts.ts";
import type { SavedWork } from "./carriedEntry.ts";
import { entriesOf, entriesTakenBack, takenBackReader, withCarriedSteps } from "./carriedSteps.ts";
import {
  areOff,
  broughtBackBy,
  type ClipHistory,
  canBeTold,
  emptyHistory,
  haveOthersChanged,
  isOfClips,
  rootsOf,
  turnEdits,
  wereOff,
  withEdit,
} from "./clipHistory.ts";
import { isUndoTold, leaveTrack, TELL_REDO, TELL_UNDO } from "./idleOperation.ts";
import { deletedIds } from "./keptWork.ts";
import { takeNotesBack, writeTakenBack } from "./notesHistory.ts";

type RestorePlan = ReturnType<typeof planRestoreRequest>;

/** Tells what was done to the clips, with what waits on top. Nothing if that was all done here. */
function historyOf(store: LocalProjectStore, confirmed: EngineProjectSnapshot) {
  let history = store.clipHistories.get(confirmed.projectId);
  const edits = [...(history?.edits ?? []), ...(store.confirmedNotes.get(confirmed.projectId) ?? [])];
  if (edits.every(({ isOwn }) => isOwn)) return undefined;
  const takenBackBy = takenBackReader(store);
  const taken = new Set<string>();
  let reached = confirmed;
  return (waiting: readonly Pick<LocalProjectOperation, "id" | "ops">[]): ClipHistory => {
    for (const { id, ops } of waiting) {
      if (taken.has(id)) continue;
      taken.add(id);
      const after = afterOps(reached, ops);
      history = withEdit(history!, [reached, after], ops, { id, isOwn: true, takesBack: takenBackBy(id) });
      reached = after;
    }
    return history!;
  };
}

/** The plan for an undo or redo of clips that others have changed as well. Undefined where their history isn't known. */
export function planReplayedUndo(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  request: HistoryRestoreRequest,
): RestorePlan | undefined {
  const { bases, clientOpIds, direction } = request;
  const { confirmedSnapshot } = requireProjectState(store, live.projectId);
  const historyWith = bases.length > 0 ? historyOf(store, confirmedSnapshot) : undefined;
  if (!historyWith) return undefined;
  const step = mergeHistorySteps(bases);
  if (!isOfClipsOnly(step)) return undefined;
  const history = historyWith(loadPendingOperationsForFold(store, live.projectId));
  // A gesture may have written notes as well, of which nothing is known there. Nor is an undo that was done again before it was sent.
  const takenBackBy = takenBackReader(store);
  const known = new Set(history.edits.map(({ id }) => id));
  const entries = [...entriesOf(store, live.projectId, clientOpIds ?? []).values()];
  if (entries.length === 0 || entries.some((id) => !known.has(id) && takenBackBy(id).length === 0)) return undefined;
  const taken = entriesTakenBack(store, live.projectId, clientOpIds);
  const plan = planTurned(store, history, live, taken);
  if (!plan || plan.ops.length === 0 || isUndoTold(plan.ops)) return plan;
  // A clip that has come back for the edit would be gone with that, and nothing would say so. Only one that becomes longer, or is
  // made anew, can hold what it has had.
  const isMove = (op: ProjectOperation) => op.type === "clip.update" && op.patch.lengthBeats === undefined;
  const isHeld = !plan.ops.every((op) => isDeletion(op) || isMove(op));
  if (!isHeld && !broughtBackBy(history, taken).isDisjointFrom(deletedIds(plan.ops))) return undefined;
  // Another person may have made the crossfade before they knew of this edit.
  const { before, after } = mergeHistorySteps(withCarriedSteps(store, live.projectId, request).bases);
  const [from, to] = direction === "undo" ? [after, before] : [before, after];
  return { ...plan, ops: withFades(live, plan.ops, from.clips, to.clips) };
}

/**
 * Of crossfades the history of the clips doesn't tell: they stay as others have left them, but for what is undone. A move or a
 * deletion ends the crossfade that leads to the clip, and a cut that comes or goes leaves the clip's end to another part. Nor does
 * it tell that a fade was set where something lay over the clip's edge.
 */
function withFades(
  live: EngineProjectSnapshot,
  ops: RestorePlan["ops"],
  from: HistoryStepBasis["before"]["clips"],
  to: HistoryStepBasis["before"]["clips"],
): RestorePlan["ops"] {
  const crossfadeOf = (clip: ClipRecord | undefined) => clip?.audioState?.crossfadeToNext;
  const byNext = (clips: readonly ClipRecord[]) =>
    new Map(clips.flatMap((clip) => (crossfadeOf(clip) ? [[crossfadeOf(clip)!.nextClipId, clip] as const] : [])));
  const [was, is, now] = [byNext(Object.values(from)), byNext(Object.values(to)), byNext(live.clips)];
  const joined = [...new Set([...is.keys(), ...now.keys()])].flatMap((nextId) => {
    const isTurned = !valuesEqual(crossfadeOf(was.get(nextId)), crossfadeOf(is.get(nextId)));
    return (isTurned ? is : now).get(nextId) ?? [];
  });
  const reached = afterOps(live, ops);
  const { tempo } = reached.project;
  const lying = { before: Object.values(from), after: (id: string) => to[id], tempo };
  const fadesOf = (part: ClipRecord) => {
    const [shown, whole, present] = [from[part.id], to[part.id], findClip(live, part.id)];
    const isFaded = present?.audioState && shown && !haveSameFades(present, shown);
    return isFaded && whole && playSamePart(part, whole, tempo) ? uncoveredFades(shown, whole, lying) : {};
  };
  const crossfades = reached.clips.flatMap((part) => {
    if (!part.audioState) return [];
    const { crossfadeToNext: present, ...found } = part.audioState;
    const state = { ...found, ...fadesOf(part) };
    const isMade = present && was.has(present.nextClipId) && !is.has(present.nextClipId);
    if (isMade) return [];
    const [wanted] = joined.flatMap((clip) => {
      if (part.id !== clip.id && !endsAlike(part, clip)) return [];
      const audioState = { ...state, crossfadeToNext: crossfadeOf(clip)! };
      const next = findClip(reached, audioState.crossfadeToNext.nextClipId);
      return isValidAudioCrossfade({ ...part, audioState }, next, tempo) ? audioState : [];
    });
    if (valuesEqual(wanted?.crossfadeToNext, present) && valuesEqual(state, found)) return [];
    return { type: "clip.update", clipId: part.id, patch: { audioState: wanted ?? state } } as const;
  });
  return [...ops, ...crossfades];
}

const haveSameFades = ({ audioState: one }: ClipRecord, { audioState: other }: ClipRecord): boolean =>
  one?.fadeInSeconds === other?.fadeInSeconds && one?.fadeOutSeconds === other?.fadeOutSeconds;

/** Whether two parts end at the same place of one recording. */
function endsAlike(one: ClipRecord, other: ClipRecord): boolean {
  const [end, otherEnd] = [one, other].map((clip) => audioSourceHandles(clip).afterSeconds) as [number, number];
  return one.asset?.assetId === other.asset?.assetId && Math.abs(end - otherEnd) <= AUDIO_CLIP_TIME_EPSILON_SECONDS;
}

export interface ReplayedRevert {
  readonly operations: readonly ProjectOperation[];
  /** What they lead to. */
  readonly snapshot: EngineProjectSnapshot;
}

/** The same for the agent's work, the oldest first. Undefined also where not all of it could be taken back. */
export function planReplayedRevert(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  ids: readonly string[],
  steps: readonly HistoryStepBasis[],
): ReplayedRevert | undefined {
  const { confirmedSnapshot } = requireProjectState(store, live.projectId);
  const history = historyOf(store, confirmedSnapshot)?.(loadPendingOperationsForFold(store, live.projectId));
  const edits = history?.edits.filter(({ id }) => ids.includes(id)) ?? [];
  if (!history || edits.length < ids.length || edits.some(({ deeds }) => deeds.length === 0)) return undefined;
  const plan = planTurned(store, history, live, ids);
  if (!plan || plan.skipped > 0 || plan.kept.length > 0 || plan.onNewTrack) return undefined;
  const { before, after } = mergeHistorySteps(steps);
  const operations = isUndoTold(plan.ops)
    ? []
    : withFades(live, plan.ops, after.clips, before.clips).map(withoutGuardVersion);
  const snapshot = afterOps(live, operations);
  const isRefused = operations.length > 0 && snapshot === live;
  return isRefused ? undefined : { operations, snapshot };
}

/**
 * The same for notes that it has written in clips in which others write as well: it tells them what it takes back. Undefined where
 * it did more than that, or not all of it could be taken back.
 */
export function planNotesRevert(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  ids: readonly string[],
  steps: readonly HistoryStepBasis[],
): ReplayedRevert | undefined {
  const notes = store.confirmedNotes.get(live.projectId)?.filter(({ isOwn }) => !isOwn) ?? [];
  if (notes.length === 0 || steps.length === 0) return undefined;
  const { before, after } = mergeHistorySteps(steps);
  const clipIds = Object.keys(after.clips);
  const isOfOthers = clipIds.some((id) => notes.some(({ clipId }) => clipId === id));
  if (
    !isOfOthers ||
    !isOfClipsOnly({ before, after }) ||
    !clipIds.every((id) => hasOnlyOtherNotes(before.clips[id], after.clips[id]))
  )
    return undefined;
  const { confirmedSnapshot } = requireProjectState(store, live.projectId);
  const takenBackBy = takenBackReader(store);
  const waiting = loadPendingOperationsForFold(store, live.projectId).map(({ id, ops }) => {
    return { id, ops, takesBack: takenBackBy(id) };
  });
  const clips = selectById(live.clips, clipIds);
  const taken = clips.flatMap((clip) => takeNotesBack(store, confirmedSnapshot, waiting, ids, clip) ?? []);
  if (taken.length < clipIds.length || taken.some(({ isShared }) => isShared)) return undefined;
  const operations = taken.flatMap((each) =>
    writeTakenBack(each, { type: "clip.content.replace", clipId: each.clip.id, ravoscript: each.text }),
  );
  return { operations, snapshot: afterOps(live, operations) };
}

const hasOnlyOtherNotes = (before: ClipRecord | undefined, after: ClipRecord | undefined): boolean =>
  before !== undefined &&
  after !== undefined &&
  valuesEqual(guardedClipFields({ ...before, ravoscript: "" }), guardedClipFields({ ...after, ravoscript: "" }));

const isOfClipsOnly = ({ before, after }: HistoryStepBasis): boolean =>
  valuesEqual(besidesClips(before), besidesClips(after));

/** An undo that was only told has touched the project. */
const besidesClips = ({ project, ...side }: HistoryStepBasis["before"]) => {
  return { ...side, clips: {}, project: project && guardedProjectMetadata(project) };
};

/** Clips in which nobody else has worked need none of this: an undo leaves them just as they were. */
function planTurned(
  store: LocalProjectStore,
  history: ClipHistory,
  live: EngineProjectSnapshot,
  ids: readonly string[],
): RestorePlan | undefined {
  const notes = store.confirmedNotes.get(live.projectId) ?? [];
  const writtenByOthers = notes.flatMap(({ isOwn, clipId }) => (isOwn ? [] : clipId));
  if (!haveOthersChanged(history, ids, writtenByOthers)) return undefined;
  const turned = turnEdits(history, live, ids);
  if (!turned) return undefined;
  const isRedo = wereOff(history, ids);
  const nothing = { ops: isRedo ? TELL_REDO : TELL_UNDO, restored: 0, skipped: 0, meterSkipped: 0, kept: [] };
  // Others have done that already.
  if (areOff(history, ids) !== isRedo) return nothing;
  const { from, to, leftCount } = turned;
  if (Object.keys({ ...from, ...to }).length === 0) {
    return { ...nothing, ops: canBeTold(history, ids) ? nothing.ops : [], skipped: Math.max(1, leftCount) };
  }
  const meter = normalizeHistoryMeter(live.project.timeSignature);
  const [before, after] = [from, to].map((clips) => ({ tracks: {}, automationLanes: {}, clips }));
  const basis = { before: before!, after: after!, meter: { before: meter, after: meter } };
  const plan = planRestoreRequest({ direction: "redo", bases: [basis] }, live);
  return { ...plan, skipped: plan.skipped + leftCount };
}

interface ReplayedUndo extends Pick<SavedWork, "lostUndos"> {
  readonly ops: readonly ProjectOperation[];
}

/** Tells what a waiting undo comes to on what others have made of its clips meanwhile. */
export function waitingUndoReplayer(
  store: LocalProjectStore,
  confirmed: EngineProjectSnapshot,
  pending: readonly LocalProjectOperation[],
) {
  let history: ReturnType<typeof historyOf>;
  return (
    live: EngineProjectSnapshot,
    entry: LocalProjectOperation,
    appliedOps: ReadonlyMap<string, readonly ProjectOperation[]>,
  ): ReplayedUndo | undefined => {
    const ids = readTakenBack(entry.metadata);
    if (ids.length === 0 || !(entry.ops.every(isOfClips) || isUndoTold(entry.ops))) return undefined;
    const place = pending.indexOf(entry);
    const earlier = pending.slice(0, place).flatMap(({ id }) => {
      const ops = appliedOps.get(id);
      return ops ? { id, ops } : [];
    });
    history ??= historyOf(store, confirmed);
    const known = history?.(earlier);
    const plan = known && planTurned(store, known, live, ids);
    if (!plan || plan.onNewTrack || plan.kept.length > 0) return undefined;
    // What was done since was done to the clips as the undo has left them here.
    const touched = new Set(clipsIn([...entry.ops, ...plan.ops]));
    const isGoingOn = ({ ops, metadata }: LocalProjectOperation) =>
      readTakenBack(metadata).length === 0 && clipsIn(ops).some((id) => touched.has(id));
    if (pending.slice(place + 1).some(isGoingOn)) return undefined;
    const isHidden = plan.ops.length === 0 || isUndoTold(plan.ops);
    if (!isHidden) {
      const revert = readLocalMutationReceipt(entry.metadata)?.revert;
      const sides = [revert?.beforeSnapshots.clips ?? {}, revert?.afterSnapshots.clips ?? {}] as const;
      return { ops: withFades(live, plan.ops, ...sides).map(withoutGuardVersion), lostUndos: [] };
    }
    const clip = live.clips.find(({ id }) => entry.ops.some((op) => op.type === "clip.update" && op.clipId === id));
    const lostUndos = plan.skipped > 0 && clip ? [{ id: clip.id, name: clip.name }] : [];
    return { ops: plan.ops.length > 0 ? plan.ops : [leaveTrack(live.tracks[0]!.id)], lostUndos };
  };
}

/** Those that the operations make or are about. */
const clipsIn = (ops: readonly ProjectOperation[]): readonly string[] =>
  ops.flatMap((op) => [...createdIds(op), ...targetsOf(op).flatMap(({ kind, id }) => (kind === "clip" ? id : []))]);

/** Whether others have changed clips of which an undo waits. */
export function mustReplayUndo(
  store: LocalProjectStore,
  before: EngineProjectSnapshot,
  confirmed: EngineProjectSnapshot,
  waiting: readonly LocalProjectOperation[],
): boolean {
  const [known, left] = [before, confirmed].map(({ clips }) => new Set(clips));
  const changed = [...known!.symmetricDifference(left!)].map(({ id }) => id);
  if (changed.length === 0) return false;
  const takenBackBy = takenBackReader(store);
  const undone = waiting.filter(({ id, ops }) => ops.some(isOfClips) && takenBackBy(id).length > 0);
  const history = store.clipHistories.get(confirmed.projectId) ?? emptyHistory(confirmed);
  const touched = undone.flatMap(({ ops }) => clipsIn(ops));
  return !rootsOf(history, changed).isDisjointFrom(rootsOf(history, touched));
}

/**
 * Whether an undo waits that changes nothing yet, or others have told theirs since: that decides what other undos come to, and
 * can't be seen in the clips.
 */
export function isHiddenUndoMet(
  store: LocalProjectStore,
  { projectId, revision }: EngineProjectSnapshot,
  waiting: readonly LocalProjectOperation[],
): boolean {
  const edits = store.clipHistories.get(projectId)?.edits ?? [];
  const isTold = edits.some((edit) => !edit.isOwn && edit.revision! > revision && edit.turns.length > 0);
  return isTold || waiting.some(({ ops }) => isUndoTold(ops));
}
