import type { ProjectState, SavedEntity } from "@corvane/agent";
import { type ClipRecord, type EngineProjectSnapshot, findClip } from "@corvane/project-ops";
import { contentEnd, contentStart, isAt, lengthOf, originOf } from "./carriedCuts.ts";

/** The clips that were trimmed here past a place where others have cut them since: what was to go is back in one of the parts. */
export function findLostTrims(
  { confirmedSnapshot, workingSnapshot }: Pick<ProjectState, "confirmedSnapshot" | "workingSnapshot">,
  working: EngineProjectSnapshot,
): readonly SavedEntity[] {
  const { tempo } = working.project;
  const isNew = ({ id }: ClipRecord) => !findClip(confirmedSnapshot, id) && !findClip(workingSnapshot, id);
  const pieces = working.clips.filter(isNew);
  if (pieces.length === 0) return [];
  const shows = (clip: ClipRecord, beat: number) => {
    const start = contentStart(clip, tempo);
    return start < beat && beat < start + lengthOf(clip, tempo);
  };
  const madeHere = workingSnapshot.clips.filter(({ id }) => !findClip(confirmedSnapshot, id));
  return workingSnapshot.clips.flatMap((trimmed) => {
    const [whole, present] = [confirmedSnapshot, working].map((snapshot) => findClip(snapshot, trimmed.id));
    if (!whole || !present || isAt(lengthOf(trimmed, tempo), lengthOf(whole, tempo))) return [];
    const isCutOff = (piece: ClipRecord) =>
      piece.trackId === whole.trackId &&
      piece.asset?.assetId === whole.asset?.assetId &&
      isAt(originOf(piece, tempo), originOf(whole, tempo)) &&
      shows(whole, contentStart(piece, tempo) + NEAR);
    const cutOff = pieces.filter(isCutOff);
    const own = [trimmed, ...madeHere.filter(({ asset }) => asset?.assetId === whole.asset?.assetId)];
    const isBack = (part: ClipRecord) => {
      const [start, end] = [contentStart(part, tempo), contentEnd(part, tempo)];
      return [start + NEAR, end - NEAR].some((beat) => shows(whole, beat) && !own.some((clip) => shows(clip, beat)));
    };
    return cutOff.length > 0 && [present, ...cutOff].some(isBack) ? [{ id: trimmed.id, name: trimmed.name }] : [];
  });
}

/** Within a part, at one of its ends. */
const NEAR = 0.01;
