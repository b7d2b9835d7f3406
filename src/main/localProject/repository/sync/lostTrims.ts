import type { ProjectState, SavedEntity } from "@corvane/agent";
import { type ClipRecord, type EngineProjectSnapshot, findClip } from "@corvane/project-ops";
import type { LocalProjectStore } from "../store.ts";
import { contentEnd, contentStart, isAt, isUpTo, lengthOf, originOf } from "./carriedCuts.ts";
import { allConfirmedPieces, type CutPiece, piecesOf } from "./cutPieces.ts";
import { slipOf, withSound } from "./heardSounds.ts";

/**
 * The clips that were trimmed here past a place where others have cut them since: what was to go is back in one of the parts. They
 * may have slipped or turned those, too: then the log tells what they have cut off, as far as it does.
 */
export function findLostTrims(
  store: LocalProjectStore,
  { confirmedSnapshot, workingSnapshot }: Pick<ProjectState, "confirmedSnapshot" | "workingSnapshot">,
  working: EngineProjectSnapshot,
): readonly SavedEntity[] {
  const { tempo } = working.project;
  const isNew = ({ id }: ClipRecord) => !findClip(confirmedSnapshot, id) && !findClip(workingSnapshot, id);
  const pieces = working.clips.filter(isNew);
  let cuts: readonly CutPiece[] | undefined;
  const shows = (clip: ClipRecord, beat: number) => contentStart(clip, tempo) < beat && beat < contentEnd(clip, tempo);
  const madeHere = workingSnapshot.clips.filter(({ id }) => !findClip(confirmedSnapshot, id));
  return workingSnapshot.clips.flatMap((trimmed) => {
    const [found, left] = [confirmedSnapshot, working].map((snapshot) => findClip(snapshot, trimmed.id));
    if (!found || !left || isAt(lengthOf(trimmed, tempo), lengthOf(found, tempo))) return [];
    cuts ??= allConfirmedPieces(store, working.projectId);
    const cutOff = new Set(piecesOf(trimmed.id, cuts));
    const asFound = (clip: ClipRecord) => playedFrom(found, clip);
    const whole = asFound(found);
    const isCutOff = (piece: ClipRecord) =>
      piece.trackId === whole.trackId &&
      piece.asset?.assetId === whole.asset?.assetId &&
      (cutOff.has(piece.id) || isAt(originOf(piece, tempo), originOf(whole, tempo))) &&
      shows(whole, contentStart(piece, tempo) + NEAR);
    const parts = pieces.map(asFound).filter(isCutOff);
    const own = [trimmed, ...madeHere.filter(({ asset }) => asset?.assetId === whole.asset?.assetId)].map(asFound);
    const isBack = (part: ClipRecord) => {
      const [start, end] = [contentStart(part, tempo), contentEnd(part, tempo)];
      return [start + NEAR, end - NEAR].some((beat) => shows(whole, beat) && !own.some((clip) => shows(clip, beat)));
    };
    // They may have put something over all that was to stay of it.
    const [stays, is] = [trimmed, left].map(asFound) as [ClipRecord, ClipRecord];
    const isOther =
      isUpTo(contentEnd(is, tempo), contentStart(stays, tempo)) ||
      isUpTo(contentEnd(stays, tempo), contentStart(is, tempo));
    return (parts.length > 0 || isOther) && [asFound(left), ...parts].some(isBack)
      ? [{ id: trimmed.id, name: trimmed.name }]
      : [];
  });
}

/** The same part of a recording as it would be played forwards, had it not been slipped since. */
function playedFrom(whole: ClipRecord, part: ClipRecord): ClipRecord {
  if (!part.audioState) return part;
  const sourceStartSeconds = part.audioState.sourceStartSeconds - slipOf(whole, part);
  return withSound(part, { reversed: false, sourceStartSeconds });
}

/** Within a part, at one of its ends. */
const NEAR = 0.01;
