import type { OperationMetadata } from "@corvane/agent";
import {
  AUDIO_CLIP_BEAT_EPSILON,
  AUDIO_CLIP_TIME_EPSILON_SECONDS,
  type AudioClipStateV1,
  type ClipRecord,
  type EngineProjectSnapshot,
  findClip,
  type ProjectOperation,
  type ProjectTempo,
  selectById,
  targetsOf,
  trimAudioWindowEnd,
  trimAudioWindowStart,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { findJoinedEnd } from "./carriedEnds.ts";
import { endsOf, isSameTime, type SoundEnds } from "./heardSounds.ts";

/**
 * Others have cut a recording, or moved one of its ends, since an end was moved here. An operation sets both ends: only the one
 * that it was about moves, in the part that plays that place of the sound by now.
 */
export function carryTrimsOver(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  piecesOf: (clipId: string) => readonly string[],
): readonly ProjectOperation[] {
  const areTrims = ops.every(isTrimOrDeletion) && ops.some((op) => op.type === "clip.update");
  const receipt = areTrims ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return ops;
  const { tempo } = live.project;
  const { beforeSnapshots: before, afterSnapshots: after } = receipt.revert;
  // An earlier plan may have moved the end of a piece: that is planned anew.
  const pieces = new Set(ops.flatMap((op) => (op.type === "clip.update" ? piecesOf(op.clipId) : [])));
  const isPlanned = (op: ProjectOperation) =>
    op.type === "clip.update" && op.patch.audioState && !after.clips[op.clipId] && pieces.has(op.clipId);
  const own = ops.filter((op) => !isPlanned(op));
  return own.flatMap((op): readonly ProjectOperation[] => {
    const [earlier, mine] = op.type === "clip.update" ? [before.clips[op.clipId], after.clips[op.clipId]] : [];
    const clip = earlier && findClip(live, earlier.id);
    if (op.type !== "clip.update" || !op.patch.audioState || !mine || !clip || !isTrimmed(earlier, mine)) {
      return [op];
    }
    const [was, made, present] = [earlier, mine, clip].map(endsOf) as [SoundEnds, SoundEnds, SoundEnds];
    const joined = findJoinedEnd(live, own, before.clips, mine);
    const is = { start: made.start, end: joined ? endsOf(joined).end : made.end };
    const isInPlace = Math.abs(clip.startBeat - earlier.startBeat) < AUDIO_CLIP_BEAT_EPSILON;
    const isAsMade = isSameTime(is.end, made.end);
    if (isInPlace && isAsMade && isSameTime(was.start, present.start) && isSameTime(was.end, present.end)) return [op];

    const pieceIds = piecesOf(clip.id);
    const parts = [clip, ...selectById(live.clips, pieceIds)];
    /** Who has drawn it out goes on from the part that has the former end. */
    const partAt = (side: keyof SoundEnds, isDrawnOut: boolean): ClipRecord | undefined => {
      if (isSameTime(was[side], is[side])) return undefined;
      const holds = (ends: SoundEnds) => isWithin(is[side], ends) || (isDrawnOut && isSameTime(ends[side], was[side]));
      return pieceIds.length === 0 ? clip : parts.find((part) => holds(endsOf(part)));
    };
    const [first, last] = [partAt("start", is.start < was.start), partAt("end", is.end > was.end)];
    return parts.flatMap((part): readonly ProjectOperation[] => {
      if (![clip, first, last].includes(part)) return [];
      const begun = part === first ? withStart(part, is.start, tempo) : part;
      const trimmed = part === last ? withEnd(begun, is.end, tempo) : begun;
      if (part !== clip) return [{ type: "clip.update", clipId: part.id, patch: placeOf(trimmed, part.audioState!) }];
      const { startBeat, ...rest } = placeOf(trimmed, op.patch.audioState!);
      return [{ ...op, patch: { ...op.patch, ...rest, ...(op.patch.startBeat !== undefined && { startBeat }) } }];
    });
  });
}

/** The undo of a cut deletes the end that the clip gets back. What else an entry does to tracks, or makes anew, is no matter. */
const isTrimOrDeletion = (op: ProjectOperation) =>
  op.type === "clip.update" || op.type === "clip.delete" || targetsOf(op).every(({ kind }) => kind !== "clip");

const SHORTEST = AUDIO_CLIP_TIME_EPSILON_SECONDS;

const isWithin = (place: number, { start, end }: SoundEnds) => start < place - SHORTEST && place < end - SHORTEST;

/** Whether only its ends have moved, and not the sound. */
export function isTrimmed(before: ClipRecord, after: ClipRecord): boolean {
  if (!before.audioState || before.audioState.reversed !== after.audioState?.reversed) return false;
  // Others may have changed the tempo since.
  const beatsPerSecond = before.lengthBeats / before.audioState.sourceDurationSeconds;
  const beats = (endsOf(after).start - endsOf(before).start) * beatsPerSecond;
  return Math.abs(before.startBeat + beats - after.startBeat) < AUDIO_CLIP_BEAT_EPSILON;
}

/** Where nothing would be left of the clip, it stays as it is. */
function withStart(clip: ClipRecord, start: number, tempo: ProjectTempo): ClipRecord {
  const { end } = endsOf(clip);
  return start < end - SHORTEST ? { ...clip, ...trimAudioWindowStart(clip, end - start, tempo) } : clip;
}

function withEnd(clip: ClipRecord, end: number, tempo: ProjectTempo): ClipRecord {
  const { start, end: present } = endsOf(clip);
  return start < end - SHORTEST && !isSameTime(end, present)
    ? { ...clip, ...trimAudioWindowEnd(clip, end - start, tempo) }
    : clip;
}

function placeOf({ startBeat, lengthBeats, audioState }: ClipRecord, settings: AudioClipStateV1) {
  const { sourceStartSeconds, sourceDurationSeconds } = audioState!;
  return { startBeat, lengthBeats, audioState: { ...settings, sourceStartSeconds, sourceDurationSeconds } };
}
