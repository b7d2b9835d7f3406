import { type HistoryRestoreRequest, planRestoreRequest } from "@corvane/agent";
import {
  type ClipRecord,
  type EngineProjectSnapshot,
  indexById,
  type ProjectTempo,
  selectById,
} from "@corvane/project-ops";
import { loadPendingOperationsForFold } from "../operationLog.ts";
import type { LocalProjectStore } from "../store.ts";
import { contentEnd, contentStart, isAt, isUpTo, originOf } from "../sync/carriedCuts.ts";
import { windowBefore } from "../sync/carriedEnds.ts";
import { allConfirmedPieces, piecesIn, piecesOf, placeOf } from "../sync/cutPieces.ts";
import { along, inOneDirection, isTurned } from "../sync/heardSounds.ts";
import { deletedIds } from "../sync/keptWork.ts";
import { windowBehindFront } from "../sync/movedFronts.ts";
import { findRemadeParts, haveSameContent } from "../sync/remadeParts.ts";

/**
 * The plan for one step. A part that was cut off a clip stays where others have moved or changed it since: undone, the cut gives
 * the clip back only what lies before that, for it would sound twice. So does a front that they have moved.
 */
export function planBesideParts(store: LocalProjectStore, step: HistoryRestoreRequest, live: EngineProjectSnapshot) {
  const plan = planRestoreRequest(step, live);
  const [basis] = step.bases;
  if (!basis) return plan;
  const { tempo } = live.project;
  const isUndo = step.direction === "undo";
  const [from, to] = isUndo ? [basis.after.clips, basis.before.clips] : [basis.before.clips, basis.after.clips];
  const deleted = deletedIds(plan.ops);
  const isStaying = ({ id, trackId }: ClipRecord) => !deleted.has(id) && !deleted.has(trackId);
  const made = selectById(
    live.clips,
    Object.keys(from).filter((id) => !to[id]),
  ).filter(isStaying);
  const isThere = (clip: ClipRecord) => !from[clip.id] && made.some((part) => shows(part, clip, tempo));
  const cutOff = (clipId: string) =>
    piecesOf(clipId, [
      ...allConfirmedPieces(store, live.projectId),
      ...piecesIn(loadPendingOperationsForFold(store, live.projectId).flatMap(({ ops }) => ops)),
    ]);
  const fronts = new Map(
    Object.values(to).flatMap((clip) => {
      const left = from[clip.id];
      const window = left && windowBehindFront(live, left, clip, cutOff);
      return window ? [[clip.id, window] as const] : [];
    }),
  );
  const changed = Object.values(to).filter(({ id }) => from[id]);
  const clips = Object.values(to).flatMap((clip) => {
    if (isThere(clip)) return [];
    const edit = from[clip.id] ? undefined : placeOf(store, live.projectId, step.clientOpIds?.[0]);
    const remade = edit ? selectById(live.clips, findRemadeParts(store, live, clip, edit.revision)) : [];
    const isInPlace = (part: ClipRecord) =>
      part.trackId === clip.trackId && isAt(originOf(part, tempo), originOf(clip, tempo));
    const standing = from[clip.id] ? [] : changed.filter(isInPlace);
    const { whole, parts: found } = inOneDirection(clip, [...made, ...remade, ...standing], tempo);
    const parts = found.filter((part) => isCutOff(part, whole, from[clip.id], tempo));
    const behind = { ...whole, ...fronts.get(clip.id) };
    return { ...behind, ...windowBefore(parts, behind, tempo) };
  });
  const isSame = (clip: ClipRecord) => clip.lengthBeats === to[clip.id]!.lengthBeats;
  if (clips.length === Object.keys(to).length && clips.every(isSame)) return plan;
  // What others have left of a part can lie behind another one that stays: the clip doesn't get that back.
  const isLost = (part: ClipRecord) => {
    const isShownIn = (clip: ClipRecord) => shows(along(clip, part), part, tempo);
    return !to[part.id] && !!part.asset && Object.values(to).some(isShownIn) && !clips.some(isShownIn);
  };
  // What has only moved along with the part before it can be joined to that again.
  const isMovedAlong = (part: ClipRecord) =>
    !deleted.has(part.id) &&
    Object.values(to).some((clip) => !isTurned(clip, part) && isAt(originOf(clip, tempo), originOf(part, tempo)));
  const lost = new Set(
    selectById(live.clips, Object.keys(from))
      .filter((part) => isLost(part) && !isMovedAlong(part))
      .map(({ id }) => id),
  );
  const left = { clips: Object.fromEntries(Object.entries(from).filter(([id]) => !lost.has(id))) };
  const side = { clips: Object.fromEntries(indexById(clips)) };
  const [before, after] = isUndo ? [side, left] : [left, side];
  const beside = { ...basis, before: { ...basis.before, ...before }, after: { ...basis.after, ...after } };
  const planned = planRestoreRequest({ ...step, bases: [beside] }, live);
  return { ...planned, skipped: planned.skipped + fronts.size + lost.size };
}

/** Whether the part goes on with the clip's notes or sound behind what was left of that. */
function isCutOff(part: ClipRecord, clip: ClipRecord, left: ClipRecord | undefined, tempo: ProjectTempo): boolean {
  const start = contentStart(part, tempo);
  return (!left || isUpTo(contentEnd(left, tempo), start)) && haveSameContent(part, clip);
}

/** Whether the part has all of the clip's notes or sound. */
const shows = (part: ClipRecord, clip: ClipRecord, tempo: ProjectTempo): boolean =>
  haveSameContent(part, clip) &&
  isUpTo(contentStart(part, tempo), contentStart(clip, tempo)) &&
  isUpTo(contentEnd(clip, tempo), contentEnd(part, tempo));
