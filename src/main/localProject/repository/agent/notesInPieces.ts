import { mergeNotes, normalizeHistoryMeter, reencodeNotes } from "@corvane/agent";
import {
  type ClipRecord,
  cloneAudioStateWithoutCrossfade,
  type EngineProjectSnapshot,
  type GuardedInverseConflict,
  type ProjectOperation,
  selectById,
  trimClipEndToBeat,
  valuesEqual,
  withFittingFades,
} from "@corvane/project-ops";
import { type Connected, statement } from "../statement.ts";
import { contentEnd, contentStart, isAt, isUpTo } from "../sync/carriedCuts.ts";
import { findLastPart } from "../sync/carriedSettings.ts";
import { type CutPiece, piecesIn, piecesOf, withSourcesIn } from "../sync/cutPieces.ts";
import { followClip, takesPiecesAlong } from "../sync/followClip.ts";
import { withSound } from "../sync/heardSounds.ts";
import { asMadeThere } from "./movedSounds.ts";
import { couldComeAgain } from "./overwrittenEdits.ts";
import type { LoggedReceipt } from "./withoutUndone.ts";

export interface LoggedCut extends CutPiece {
  readonly localSequence: number;
  /** Infinite while the service hasn't got it. */
  readonly revision: number;
}

/** All clips that were cut after the given place in the log, the earlier ones first. */
export function readCutsSince(store: Connected, projectId: string, localSequence: number): readonly LoggedCut[] {
  const query = statement<{ place: number; revision: number | null; ops_json: string }>(
    store,
    `SELECT local_sequence AS place, remote_revision AS revision, ops_json FROM project_operation_log
     WHERE project_id = ? AND local_sequence > ? AND status <> 'tombstoned'
       AND (instr(ops_json, '"clip.split"') > 0 OR instr(ops_json, '"clip.create"') > 0)
     ORDER BY local_sequence`,
  );
  return query.all(projectId, localSequence).flatMap(({ place, revision, ops_json }) =>
    piecesIn(JSON.parse(ops_json) as ProjectOperation[]).map((piece) => {
      return { ...piece, localSequence: place, revision: revision ?? Number.POSITIVE_INFINITY };
    }),
  );
}

export const newClipIds = ({ beforeSnapshots: before, afterSnapshots: after }: LoggedReceipt["inverse"]) =>
  Object.keys(after.clips).filter((id) => !before.clips[id]);

/**
 * The change with the pieces that were cut since off clips that it moved, or of which it set the sound: they go along. What it
 * set of a recording's end, a fade-out or a crossfade, the piece has that ends with it by now.
 */
export function withPiecesAlong<Receipt extends LoggedReceipt>(
  snapshot: EngineProjectSnapshot,
  receipt: Receipt,
  cuts: readonly LoggedCut[],
): Receipt {
  const { clips, project } = snapshot;
  const { tempo } = project;
  const { inverse, localSequence, soundsSince = new Map() } = receipt;
  const { beforeSnapshots: before, afterSnapshots: after } = inverse;
  const since = cuts.filter((cut) => cut.localSequence > localSequence);
  const [found, left] = [{ ...before.clips }, { ...after.clips }];
  const ofPieces: ProjectOperation[] = [];
  for (const clip of Object.values(after.clips)) {
    const target = before.clips[clip.id];
    const isEndSet = target && !valuesEqual(soundEndOf(clip), soundEndOf(target));
    if (!target || !(isEndSet || takesPiecesAlong(clip, target))) continue;
    const [whole] = selectById(clips, [clip.id]);
    const pieces = piecesOf(clip.id, since);
    if (whole && clip.audioState?.reversed !== target.audioState?.reversed) {
      [left[clip.id], found[clip.id]] = asMadeThere(whole, [clip, target], soundsSince, tempo);
    }
    const lastId = isEndSet ? findLastPart(snapshot, clip, pieces)?.id : clip.id;
    if (whole && lastId !== clip.id) {
      const end = soundEndOf(whole);
      [left[clip.id], found[clip.id]] = [withSound(left[clip.id]!, end), withSound(found[clip.id]!, end)];
    }
    for (const piece of selectById(clips, pieces)) {
      if (left[piece.id]) continue;
      const step = asMadeThere(piece, [clip, target], soundsSince, tempo);
      const followed = followClip(piece, step, step[0] === clip ? since : [], tempo);
      const restored = piece.id === lastId ? withEndOf(target, clip, followed) : followed;
      left[piece.id] = piece;
      found[piece.id] = restored;
      const { trackId, startBeat, lengthBeats, audioState } = restored;
      const patch = { trackId, startBeat, ...(audioState && { lengthBeats, audioState }) };
      if (!valuesEqual(restored, piece)) ofPieces.push({ type: "clip.update", clipId: piece.id, patch });
    }
  }
  // Where the clip itself is as the change left it, these are what is done.
  const ofClips = inverse.inverseOps.map((op) => {
    const audioState = op.type === "clip.update" && op.patch.audioState && found[op.clipId]?.audioState;
    return audioState ? { ...op, patch: { ...op.patch, audioState } } : op;
  });
  const sides = { beforeSnapshots: { ...before, clips: found }, afterSnapshots: { ...after, clips: left } };
  return { ...receipt, inverse: { ...inverse, inverseOps: [...ofClips, ...ofPieces], ...sides } };
}

const soundEndOf = ({ audioState }: ClipRecord) => {
  return { fadeOutSeconds: audioState?.fadeOutSeconds, crossfadeToNext: audioState?.crossfadeToNext };
};

/** The last part of a recording, with the end from before. One that is shorter than the fade-out has only the rest of that. */
function withEndOf(target: ClipRecord, clip: ClipRecord, part: ClipRecord): ClipRecord {
  const [found, left, state] = [target.audioState, clip.audioState, part.audioState];
  if (!found || !left || !state) return part;
  const isFadeAsSet = state.fadeOutSeconds === Math.min(left.fadeOutSeconds, state.sourceDurationSeconds);
  const isCrossfadeAsSet = valuesEqual(state.crossfadeToNext, left.crossfadeToNext);
  const { fadeOutSeconds } = isFadeAsSet ? found : state;
  const { crossfadeToNext } = isCrossfadeAsSet ? found : state;
  const audioState = { ...cloneAudioStateWithoutCrossfade(state)!, fadeOutSeconds };
  return { ...part, audioState: withFittingFades({ ...audioState, ...(crossfadeToNext && { crossfadeToNext }) }) };
}

/**
 * The change without the clips that it had cut, and that were deleted since, where a part that it cut off is still there: that goes
 * when the change is taken back, and nothing would be left. So they come back whole, as if the change had deleted them.
 */
export function withCutClipsGone<Receipt extends LoggedReceipt>(
  { clips, tracks }: EngineProjectSnapshot,
  receipt: Receipt,
  cuts: readonly LoggedCut[],
): Receipt {
  const { inverse, localSequence } = receipt;
  const { beforeSnapshots: before, afterSnapshots: after } = inverse;
  const own = cuts.filter((cut) => cut.localSequence === localSequence);
  const present = new Set(clips.map(({ id }) => id));
  const parts = own.map(({ id }) => id).filter((id) => present.has(id));
  const hasTrack = (id: string) => tracks.some((track) => track.id === before.clips[id]?.trackId);
  const gone = withSourcesIn(parts, own).difference(present);
  const left = Object.entries(after.clips).filter(([id]) => !gone.has(id) || !hasTrack(id));
  return { ...receipt, inverse: { ...inverse, afterSnapshots: { ...after, clips: Object.fromEntries(left) } } };
}

/**
 * What is there of the clips that a change made beside their first parts: they were cut since. Where the first part isn't
 * among the overwritten ones, it is whole again: then the user has kept the others for something else.
 */
export function findPiecesOfNewClips(
  { clips }: EngineProjectSnapshot,
  { inverse, localSequence }: LoggedReceipt,
  cuts: readonly LoggedCut[],
  overwritten: readonly GuardedInverseConflict[],
): readonly ClipRecord[] {
  const since = cuts.filter((cut) => cut.localSequence > localSequence);
  const made = newClipIds(inverse);
  const changed = new Set(overwritten.map(({ entityId }) => entityId));
  const pieces = new Set(made.filter((id) => changed.has(id)).flatMap((id) => piecesOf(id, since)));
  return selectById(clips, [...pieces.difference(new Set(made))]);
}

/**
 * The parts that were cut off clips since, and lie where others were before the change: those can't go back beside them. They are
 * parts of these clips themselves, or hold only what one of all the changes had made a clip longer by.
 */
export function findPiecesInPlace(
  snapshot: EngineProjectSnapshot,
  { inverse, localSequence }: LoggedReceipt,
  cuts: readonly LoggedCut[],
  all: readonly LoggedReceipt[],
): readonly ClipRecord[] {
  const { beforeSnapshots: before, afterSnapshots: after } = inverse;
  const since = cuts.filter((cut) => cut.localSequence > localSequence);
  const ends = all.flatMap((each) => findPiecesOfNewEnds(snapshot, each, cuts));
  return Object.values(before.clips).flatMap(({ id, trackId, startBeat, lengthBeats }) =>
    [...selectById(snapshot.clips, piecesOf(id, since)), ...ends].filter(
      (piece) =>
        !after.clips[piece.id] &&
        piece.trackId === trackId &&
        piece.startBeat < startBeat + lengthBeats &&
        piece.startBeat + piece.lengthBeats > startBeat,
    ),
  );
}

function findPiecesOfNewEnds(
  { project: { tempo }, clips }: EngineProjectSnapshot,
  { inverse, meter, localSequence }: LoggedReceipt,
  cuts: readonly LoggedCut[],
): readonly ClipRecord[] {
  // In another meter, all clips may have other lengths.
  if (meter && meter.before !== meter.after) return [];
  const { beforeSnapshots: before, afterSnapshots: after } = inverse;
  const since = cuts.filter((cut) => cut.localSequence > localSequence);
  return Object.values(before.clips).flatMap((found) => {
    const left = after.clips[found.id];
    if (!left || !isAt(contentStart(found, tempo), contentStart(left, tempo))) return [];
    return selectById(clips, piecesOf(found.id, since)).filter((piece) => {
      const start = contentStart(piece, tempo);
      return isUpTo(contentEnd(found, tempo), start) && !isUpTo(contentEnd(left, tempo), start);
    });
  });
}

/** Makes clips as long as they were before the change, as far as there is room, where parts that were cut off them since have gone. */
export function joinCutClips(
  { project: { tempo }, clips }: EngineProjectSnapshot,
  { inverse, localSequence }: LoggedReceipt,
  cuts: readonly LoggedCut[],
  gone: readonly GuardedInverseConflict[],
): readonly ProjectOperation[] {
  const goneIds = new Set(gone.map(({ entityId }) => entityId));
  const since = cuts.filter((cut) => cut.localSequence > localSequence);
  const isCut = ({ id }: ClipRecord) => piecesOf(id, since).some((piece) => goneIds.has(piece));
  return Object.values(inverse.beforeSnapshots.clips)
    .filter(isCut)
    .flatMap(({ id, lengthBeats }) =>
      selectById(clips, [id]).flatMap((clip): ProjectOperation[] => {
        const isBehind = ({ trackId, startBeat }: ClipRecord) => trackId === clip.trackId && startBeat > clip.startBeat;
        const starts = clips.filter(isBehind).map(({ startBeat }) => startBeat);
        const endBeat = Math.min(clip.startBeat + lengthBeats, ...starts);
        if (endBeat <= clip.startBeat + clip.lengthBeats) return [];
        const { audioState, ...place } = trimClipEndToBeat(clip, endBeat, tempo, { minimumLengthBeats: 0 });
        return [{ type: "clip.update", clipId: id, patch: { ...place, ...(audioState && { audioState }) } }];
      }),
    );
}

/**
 * Takes the notes that a change wrote back also where they have gone since: each piece that is cut off a clip has all of the
 * clip's notes. What was written in a piece itself stays.
 */
export function takeBackInPieces(
  { project, clips }: EngineProjectSnapshot,
  { inverse, meter, localSequence }: LoggedReceipt,
  cuts: readonly LoggedCut[],
): readonly ProjectOperation[] {
  const present = normalizeHistoryMeter(project.timeSignature);
  // What changes the meter writes the same notes in another way.
  if (meter && meter.before !== meter.after) return [];
  const inPresentMeter = (text: string) => reencodeNotes(text, meter?.after ?? present, present);
  const { beforeSnapshots: before, afterSnapshots: after } = inverse;
  const since = cuts.filter((cut) => cut.localSequence > localSequence);
  return Object.values(after.clips).flatMap(({ id, ravoscript: written }) => {
    const found = before.clips[id]?.ravoscript ?? written;
    if (found === written) return [];
    return selectById(clips, piecesOf(id, since)).flatMap((piece): ProjectOperation[] => {
      if (after.clips[piece.id]) return [];
      const ravoscript = mergeNotes(inPresentMeter(written), piece.ravoscript, inPresentMeter(found), present, {
        takesBack: "theirs",
      });
      return ravoscript === piece.ravoscript ? [] : [{ type: "clip.content.replace", clipId: piece.id, ravoscript }];
    });
  });
}

/** Where that costs what others have made of these notes in the pieces. */
export function findPiecesLosingNotes(
  snapshot: EngineProjectSnapshot,
  receipt: LoggedReceipt,
  cuts: readonly LoggedCut[],
): readonly ClipRecord[] {
  const { beforeSnapshots: before, afterSnapshots: after } = receipt.inverse;
  const since = cuts.filter((cut) => cut.localSequence > receipt.localSequence);
  const sourceOf = (pieceId: string) => Object.keys(after.clips).find((id) => piecesOf(id, since).includes(pieceId));
  return takeBackInPieces(snapshot, receipt, cuts).flatMap((op) => {
    if (op.type !== "clip.content.replace") return [];
    const sourceId = sourceOf(op.clipId);
    const [piece] = selectById(snapshot.clips, [op.clipId]);
    const texts = [before.clips[sourceId!]?.ravoscript, piece?.ravoscript, after.clips[sourceId!]?.ravoscript];
    return couldComeAgain([...texts, op.ravoscript], snapshot.project.timeSignature) ? [] : piece!;
  });
}
