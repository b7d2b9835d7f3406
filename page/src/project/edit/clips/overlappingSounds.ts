// A faster tempo lays sounds over one another that touched before. The store takes no new place on another clip, so they
// have to get out of each other's way when one of them is changed.

import {
  AUDIO_CLIP_BEAT_EPSILON,
  type ClipRecord,
  clipsOverlap,
  type EntityVersion,
  firstAvailableDisplayName,
  type ProjectOperation,
  rangeOf,
  rangesBesideLater,
  sliceWindow,
  withSoundingLength,
} from "@corvane/project-ops";
import { clipCreateOp } from "../../core/commands/clipCommands.ts";
import { applyClipOpsToList } from "../importing/applyClipOpsToList.ts";
import { clearSpanOps } from "./clearSpanOps.ts";
import { activeTempo, clipNamesOf, savedTempo, trackClips } from "./clipEditContext.ts";
import { endOfClips } from "./cursorPlace.ts";

export const isShortenedSound = (next: ClipRecord, { trackId, startBeat, lengthBeats }: ClipRecord): boolean =>
  Boolean(next.audioState) &&
  next.trackId === trackId &&
  next.lengthBeats < lengthBeats - AUDIO_CLIP_BEAT_EPSILON &&
  next.startBeat >= startBeat - AUDIO_CLIP_BEAT_EPSILON &&
  next.startBeat + next.lengthBeats <= startBeat + lengthBeats + AUDIO_CLIP_BEAT_EPSILON;

/** One that is made shorter gives way to what it lies on, and doesn't cut that. Behind it, it goes on in other clips. */
export function piecesBesideCovered(clip: ClipRecord): [ClipRecord, ...ClipRecord[]] {
  const { id, trackId, startBeat, lengthBeats } = clip;
  const covered = trackClips(trackId).filter(
    (other) => other.id !== id && other.startBeat > startBeat && other.startBeat < startBeat + lengthBeats,
  );
  if (covered.length === 0) return [clip];
  const [first, ...behind] = rangesBesideLater(rangeOf(clip), covered.map(rangeOf));
  const names = [...clipNamesOf(trackId)];
  const pieces = behind.map((range) => {
    const name = firstAvailableDisplayName(clip.name, names);
    names.push(name);
    return { ...clip, ...sliceWindow(clip, range, activeTempo()), id: crypto.randomUUID(), name };
  });
  return [{ ...clip, ...sliceWindow(clip, first, activeTempo()) }, ...pieces];
}

/** Makes room for a clip and the pieces of it that lie behind others, and creates these. */
export function placePiecesOps(clip: ClipRecord, pieces: readonly ClipRecord[]): readonly ProjectOperation[] {
  const others = trackClips(clip.trackId).filter(({ id }) => id !== clip.id);
  const names = [clip, ...pieces].map(({ name }) => name);
  const ops: ProjectOperation[] = clearSpanOps(clip, others, names);
  for (const piece of pieces) {
    ops.push(...clearSpanOps(piece, applyClipOpsToList(others, ops), names), clipCreateOp(piece));
  }
  return ops;
}

/** Also where another tempo is only being stored, and sounds are still shown as long as they were. */
export function liesOnOthers(clip: ClipRecord): boolean {
  const tempo = savedTempo();
  const { startBeat, lengthBeats } = withSoundingLength(clip, tempo);
  return trackClips(clip.trackId)
    .map((other) => withSoundingLength(other, tempo))
    .some((other) => other.id !== clip.id && clipsOverlap(startBeat, lengthBeats, other.startBeat, other.lengthBeats));
}

/** While the clip lies on the others, these can't be cut. */
export const stepAsideOp = ({ id, trackId }: ClipRecord, expectedVersion: EntityVersion): ProjectOperation => ({
  type: "clip.update",
  clipId: id,
  patch: { expectedVersion, startBeat: endOfClips(trackClips(trackId)) },
});
