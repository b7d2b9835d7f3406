import { type OperationMetadata, uncoveredFades } from "@corvane/agent";
import {
  type AudioClipStateV1,
  type ClipRecord,
  carryChange,
  carrySound,
  createdIds,
  type EngineProjectSnapshot,
  type EntitySnapshots,
  findClip,
  findTrack,
  isSameDevice,
  type OperationOf,
  type ProjectOperation,
  type SharedSettings,
  selectById,
  settingsWrittenBy,
  type TrackRecord,
  valuesEqual,
  withFittingFades,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { takesWorkBack } from "../edits/resolvedCommandTally.ts";
import { afterOps, contentEnd, contentStart, isAt } from "./carriedCuts.ts";
import { findJoinedEnd } from "./carriedEnds.ts";
import type { WaitingEntry } from "./carriedNotes.ts";
import { isSlipped, isSoundSet, playSameSound, withSlip, withSoundSet } from "./heardSounds.ts";
import { leaveTrack } from "./idleOperation.ts";
import { isEndOf } from "./ownTrack.ts";
import type { UncutPiece } from "./samePieces.ts";

/** The entry's operations as they are to be applied to the project as it is now, with what others have set since. */
export function carrySettingsOver(
  live: EngineProjectSnapshot,
  { ops, metadata }: WaitingEntry,
): readonly ProjectOperation[] {
  const lastTempoOp = ops.findLast(setsTempo);
  const receipt = lastTempoOp || ops.some(settingsWrittenBy) ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return ops;
  const { beforeSnapshots: before, afterSnapshots: after } = receipt.revert;
  // What was cut again for it has been so when it was made.
  const cutAgain = ops.filter((op) => op.type === "clip.split" && !after.clips[op.createdClipId]);
  const found = cutAgain.length > 0 ? afterOps(live, cutAgain) : live;
  const isTempoLeft = before.project?.tempo === after.project?.tempo;
  return ops.map((op) => {
    // An undo or a recorded sound that needs another tempo for a moment goes back to the one that there is by now.
    if (isTempoLeft && op === lastTempoOp) {
      return { ...lastTempoOp, updates: { ...lastTempoOp.updates, tempo: live.project.tempo ?? null } };
    }
    const carried = withSettingsOfOthers(found, op, before, after);
    return setsSound(carried)
      ? withJoinedEnding(live, carried, ops, before.clips, after.clips, takesWorkBack(metadata))
      : carried;
  });
}

/** An undo that gives a recording back the end that is a clip of its own: it ends as others have set that meanwhile. */
function withJoinedEnding(
  live: EngineProjectSnapshot,
  op: OperationOf<"clip.update">,
  ops: readonly ProjectOperation[],
  before: Entities["clips"],
  after: Entities["clips"],
  isUndo: boolean,
): ProjectOperation {
  const [front, whole, present] = [before[op.clipId], after[op.clipId], findClip(live, op.clipId)];
  const theirs = whole && findJoinedEnd(live, ops, before, whole);
  // Where they have cut the front, their piece gets the end.
  const { tempo } = live.project;
  if (!whole || !front || !present || !isAt(contentEnd(present, tempo), contentEnd(front, tempo))) return op;
  if (!theirs) {
    const lying = { before: Object.values(before), after: (id: string) => after[id], tempo };
    const fades = isUndo ? uncoveredFades(front, whole, lying) : {};
    if (Object.keys(fades).length === 0) return op;
    return { ...op, patch: { ...op.patch, audioState: withFittingFades({ ...op.patch.audioState!, ...fades }) } };
  }
  const ending = carryChange(endingOf(before[theirs.id]!), endingOf(whole), endingOf(theirs));
  return { ...op, patch: { ...op.patch, audioState: withFittingFades(withEnding(op.patch.audioState!, ending)) } };
}

/**
 * Others have joined to a recording again what followed the end that was faded here: the recording ends elsewhere now, and as they
 * have left it. `joinedTo` tells the pieces that are in it again. The same where they have taken away what lay over its edge: that was
 * among the `former` clips.
 */
export function leaveFadesOfJoined(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  joinedTo: (clipId: string) => readonly UncutPiece[],
  former: readonly ClipRecord[] = [],
): readonly ProjectOperation[] {
  const { tempo } = live.project;
  return ops.map((op) => {
    const whole = setsSound(op) ? findClip(live, op.clipId) : undefined;
    const front = whole?.audioState && readLocalMutationReceipt(metadata)?.revert.beforeSnapshots.clips[whole.id];
    if (!front || !setsSound(op)) return op;
    const [end, last] = [contentEnd(front, tempo), contentEnd(whole!, tempo)];
    const isBehind = (start: number) => start > end - 1e-6 && start < last;
    const isJoined = joinedTo(whole!.id).some(({ piece }) => isBehind(contentStart(piece, tempo)));
    const uncovered = uncoveredFades(front, whole!, { before: former, after: (id) => findClip(live, id), tempo });
    // Without another fade, they may as well have drawn it out, where the next one was: what is set here is for its new end.
    const isAsBefore = valuesEqual({ ...front.audioState, ...uncovered }, front.audioState);
    if (!isJoined && isAsBefore) return op;
    const audioState = withFittingFades(
      isJoined ? withEnding(op.patch.audioState!, endingOf(whole!)) : { ...op.patch.audioState!, ...uncovered },
    );
    const { expectedVersion, ...patch } = { ...op.patch, audioState };
    // Once something else comes from the others, a fade alone would be read from the edit again, and set after all.
    if (valuesEqual({ ...whole, ...patch }, whole)) return leaveTrack(whole!.trackId);
    return { ...op, patch: { ...op.patch, audioState } };
  });
}

/**
 * Others have cut a recording since its level was set here, or since it was slipped or turned around: whoever did that has heard
 * all of it, so it is done to their pieces as well. Where it was to fade out at its end, or into the next one, the piece does that
 * has the end by now.
 */
export function setPiecesOfOthers(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  piecesOf: (clipId: string) => readonly string[],
): readonly ProjectOperation[] {
  const receipt = ops.some(setsSound) ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return ops;
  const { beforeSnapshots: before, afterSnapshots: after } = receipt.revert;
  const set = Object.values(after.clips).flatMap((clip) => {
    const earlier = before.clips[clip.id];
    if (!earlier || (!isSoundSet(earlier, clip) && valuesEqual(endingOf(earlier), endingOf(clip)))) return [];
    const pieces = piecesOf(clip.id).filter((piece) => !after.clips[piece]);
    return { earlier, clip, pieces, lastId: findLastPart(live, earlier, pieces)?.id };
  });
  const pieces = new Set(set.flatMap((each) => each.pieces));
  if (pieces.size === 0) return ops;
  // An earlier plan may have set some: others may have trimmed those since.
  const isPlanned = (op: ProjectOperation) =>
    setsSound(op) && pieces.has(op.clipId) && Object.keys(op.patch).every((field) => field === "audioState");
  const own = ops.filter((op) => !isPlanned(op));
  const { tempo } = live.project;
  const withPieces = selectById(live.clips, [...pieces]).flatMap((present): ProjectOperation[] => {
    const { id } = present;
    const trimmed = own.filter(setsSound).findLast(({ clipId }) => clipId === id)?.patch.audioState;
    const piece = trimmed ? { ...present, audioState: trimmed } : present;
    // What was cut off here before, too, was no longer part of what was set.
    const made = set.find((each) => each.pieces.includes(id) && playSameSound(each.earlier, piece));
    if (!made) return [];
    const { earlier, clip } = made;
    const audioState = withSoundSet(earlier, clip, piece, tempo).audioState!;
    const ending = endingOf({ audioState });
    const carried = made.lastId === id ? carryChange(endingOf(earlier), endingOf(clip), ending) : ending;
    const patch = { audioState: withFittingFades(withEnding(audioState, carried)) };
    return valuesEqual(patch.audioState, present.audioState) ? [] : [{ type: "clip.update", clipId: id, patch }];
  });
  /** The clip itself ends where others have cut it as they have left it. */
  const withEndingOfOthers = (op: ProjectOperation): ProjectOperation => {
    if (!setsSound(op) || !set.some(({ clip, lastId }) => clip.id === op.clipId && lastId !== clip.id)) return op;
    const theirs = findClip(live, op.clipId);
    if (!theirs?.audioState) return op;
    return { ...op, patch: { ...op.patch, audioState: withEnding(op.patch.audioState!, endingOf(theirs)) } };
  };
  return [...own.map(withEndingOfOthers), ...withPieces];
}

/**
 * Others have set a recording's level since something was put over its middle here, or how it ends: its last part, a clip that the
 * entry makes, gets that as well. Where they have turned it around, too, an undo of theirs wouldn't find the end. Where they have
 * cut it, the end is made from the piece that it lies in, with all that they have set there.
 */
export function setOwnEnds(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  piecesOf: (clipId: string) => readonly string[],
): readonly ProjectOperation[] {
  const receipt = ops.some(makesSound) ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return ops;
  const [before, after] = [receipt.revert.beforeSnapshots.clips, receipt.revert.afterSnapshots.clips];
  // Where they have trimmed its front off, the clip itself is the end by now.
  const cut = selectById(Object.values(after), ops.filter(makesSound).flatMap(createdIds)).flatMap((end) => {
    const whole = before[end.id] ? undefined : Object.values(before).find((clip) => isEndOf(end, clip, after[clip.id]));
    const theirs = whole && piecesOf(whole.id).length === 0 && findClip(live, whole.id)?.audioState;
    return theirs && theirs.reversed === whole.audioState!.reversed ? [{ end, whole, theirs }] : [];
  });
  return ops.map((op): ProjectOperation => {
    if (makesSound(op)) {
      const made = cut.find(({ end }) => end.id === op.clip.id);
      if (!made) return op;
      const { whole, end, theirs } = made;
      const gainDb = carryChange(whole.audioState!.gainDb, end.audioState!.gainDb, theirs.gainDb);
      const ending = carryChange(endingOf(whole), endingOf(end), endingOf({ audioState: theirs }));
      const audioState = withFittingFades(withEnding({ ...op.clip.audioState!, gainDb }, ending));
      return { ...op, clip: { ...op.clip, audioState } };
    }
    if (!setsSound(op) || !cut.some(({ whole }) => whole.id === op.clipId)) return op;
    const audioState = withEnding(op.patch.audioState!, endingOf(after[op.clipId]!));
    return { ...op, patch: { ...op.patch, audioState } };
  });
}

const makesSound = (op: ProjectOperation): op is OperationOf<"clip.create"> =>
  op.type === "clip.create" && !!op.clip.audioState;

/** What a recording ends with by now. */
export function findLastPart(
  live: EngineProjectSnapshot,
  whole: ClipRecord,
  pieces: readonly string[],
): ClipRecord | undefined {
  const { tempo } = live.project;
  return selectById(live.clips, [whole.id, ...pieces])
    .filter((part) => playSameSound(whole, part))
    .sort((one, other) => contentEnd(one, tempo) - contentEnd(other, tempo))
    .at(-1);
}

type Ending = Pick<AudioClipStateV1, "fadeOutSeconds" | "crossfadeToNext">;

/** How a recording ends: a cut leaves that to the part that has its end. */
const endingOf = ({ audioState }: Pick<ClipRecord, "audioState">): Ending => {
  const { fadeOutSeconds = 0, crossfadeToNext } = audioState ?? {};
  return { fadeOutSeconds, ...(crossfadeToNext && { crossfadeToNext }) };
};

const withEnding = ({ crossfadeToNext, ...state }: AudioClipStateV1, ending: Ending): AudioClipStateV1 => ({
  ...state,
  ...ending,
});

const setsSound = (op: ProjectOperation): op is OperationOf<"clip.update"> =>
  op.type === "clip.update" && !!op.patch.audioState;

type Entities = Pick<EntitySnapshots, "tracks" | "clips">;

/**
 * The operation with what others have set since in the fields that it writes whole. It belongs to an edit that led from the
 * one state to the other.
 */
export function withSettingsOfOthers(
  live: EngineProjectSnapshot,
  op: ProjectOperation,
  before: Entities,
  after: Entities,
): ProjectOperation {
  const written = settingsWrittenBy(op);
  if (!written) return op;
  const { id, fields } = written;
  const carried = (earlier?: SharedSettings, mine?: SharedSettings, theirs?: SharedSettings) =>
    earlier && mine && theirs
      ? Object.fromEntries(fields.map((name) => [name, carryChange(earlier[name], mine[name], theirs[name])]))
      : {};
  if (op.type === "clip.update") {
    const [earlier, mine, theirs] = [before.clips[id], after.clips[id], findClip(live, id)];
    const patch = { ...op.patch, ...carried(earlier, mine, theirs) };
    if (!earlier || !mine || !theirs || !isSlipped(earlier, mine)) return { ...op, patch };
    const { startBeat, audioState } = withSlip(earlier, mine, theirs, live.project.tempo);
    const { sourceStartSeconds, sourceDurationSeconds } = audioState!;
    const place = startBeat === theirs.startBeat ? {} : { startBeat };
    const sound = { ...patch.audioState!, sourceStartSeconds, sourceDurationSeconds };
    return { ...op, patch: { ...patch, ...place, audioState: sound } };
  }
  const sides = [before.tracks[id], after.tracks[id], findTrack(live, id)] as const;
  if (op.type === "device.clearPatch") {
    const instrumentSource = carriedSound(undefined, ...sides);
    return instrumentSource ? { type: "track.update", trackId: id, updates: { instrumentSource } } : op;
  }
  if (op.type !== "track.update") return op;
  const { updates } = op;
  const sound = updates.instrumentSource && carriedSound(updates.instrumentSource, ...sides);
  return { ...op, updates: { ...updates, ...carried(...sides), ...(sound && { instrumentSource: sound }) } };
}

/** Nothing where the sound is carried over like other settings. */
function carriedSound(written: Sound, earlier?: TrackRecord, mine?: TrackRecord, theirs?: TrackRecord): Sound {
  if (!earlier || !mine) return undefined;
  // A sound comes whole with the instrument that it belongs to.
  if (!isSameDevice(earlier, mine) || (theirs && !isSameDevice(mine, theirs))) return written;
  const [before, live] = [earlier.instrumentSource, theirs?.instrumentSource];
  if (!theirs || valuesEqual(before, live)) return undefined;
  // Undoing the first turn of a knob takes the whole patch away, in which others may have turned another one since.
  return carrySound(theirs, { before, mine: mine.instrumentSource, theirs: live });
}

type Sound = TrackRecord["instrumentSource"];

/** Whether others have changed such settings where the waiting operations write them. */
export function mustCarrySettingsOver(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): boolean {
  // A part that was cut off here has what they have set in the clip that it was cut off.
  const cutOff = new Map<string, string>();
  return operations.some((op) => {
    if (op.type === "clip.split") cutOff.set(op.createdClipId, cutOff.get(op.clipId) ?? op.clipId);
    if (setsTempo(op)) return before.project.tempo !== after.project.tempo;
    const written = settingsWrittenBy(op);
    if (!written) return false;
    const id = cutOff.get(written.id) ?? written.id;
    const [earlier, later] = [before, after].map((snapshot) => findTrack(snapshot, id) ?? findClip(snapshot, id));
    return earlier !== later;
  });
}

const setsTempo = (op: ProjectOperation): op is OperationOf<"project.update"> =>
  op.type === "project.update" && op.updates.tempo !== undefined;
