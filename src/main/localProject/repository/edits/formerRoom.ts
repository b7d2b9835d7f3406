/*
 * Widens an undo step so that a clip comes back whole where the carried step would bring back only
 * a part. It compares the carried and the recorded step with the live project to find such clips,
 * then asks the log whether others' entries shaped them by putting another clip there. Only the
 * `before` side of the step is rewritten, and a request that fails a check is returned as it came.
 */
import type { HistoryRestoreRequest } from "@corvane/agent";
import {
  type ClipRecord,
  clipsOverlap,
  createdIds,
  type EngineProjectSnapshot,
  findClip,
  type HistoryStepBasis,
  type ProjectOperation,
  targetsOf,
} from "@corvane/project-ops";
import { findOperationByClientOpId } from "../operationLog.ts";
import type { LocalProjectStore } from "../store.ts";
import { opsOfOthersSince } from "../sync/acceptedOperations.ts";
import { afterOps, playSamePart, setsWindow } from "../sync/carriedCuts.ts";
import { haveSameContent } from "../sync/remadeParts.ts";

/**
 * The undo of a deletion or a trim, with all of each clip of which others had only taken the place of a part, where nothing of theirs
 * is any more. Their work had come in underneath (`carried`), and the user has `recorded` what was done to the whole clip.
 */
export function withoutFormerRoom(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  carried: HistoryRestoreRequest,
  recorded: HistoryRestoreRequest,
): HistoryRestoreRequest {
  const [basis, asked] = [carried.bases[0], recorded.bases[0]];
  const clientOpId = carried.clientOpIds?.[0];
  if (carried.direction !== "undo" || !clientOpId || !basis || !asked || basis === asked) return carried;
  // Both have a first basis by now, so a sum of 2 means one each. Requests of several steps are
  // left alone.
  if (carried.bases.length + recorded.bases.length > 2) return carried;
  const { tempo } = live.project;
  const cut = Object.values(asked.before.clips).filter((whole) => {
    const [part, left, present] = [basis.before.clips[whole.id], basis.after.clips[whole.id], findClip(live, whole.id)];
    // The clip has to be as the step left it: playing the same part, or missing on both sides
    // after a deletion.
    const isAsLeft = left && present ? playSamePart(left, present, tempo) : !left && !present;
    const others = live.clips.filter((clip) => clip !== present);
    return part && isAsLeft && !playSamePart(part, whole, tempo) && !others.some(isOver(whole));
  });
  if (cut.length === 0) return carried;
  const edit = findOperationByClientOpId(store, live.projectId, clientOpId);
  const entries = edit ? opsOfOthersSince(store, edit) : [];
  const whole = cut.filter((clip) => {
    const shaping = entries.filter((ops) => ops.some((op) => isAbout(clip, op) && setsWindow(op)));
    // `every` is true of an empty list, so without the length check a clip that no entry of others
    // had shaped would pass too.
    return shaping.length > 0 && shaping.every((ops) => placeOver(live, clip, ops));
  });
  return whole.length > 0 ? { ...carried, bases: [withWholeClips(basis, asked, whole)] } : carried;
}

function withWholeClips(
  basis: HistoryStepBasis,
  { before }: HistoryStepBasis,
  whole: readonly ClipRecord[],
): HistoryStepBasis {
  // Such a piece was not there when the user made the edit, and the whole clip covers its place
  // again. Kept, it would lie over that clip.
  const isPiece = (clip: ClipRecord) =>
    !before.clips[clip.id] && whole.some((each) => isOver(each)(clip) && haveSameContent(each, clip));
  const clips = Object.values(basis.before.clips).flatMap((clip) => {
    if (isPiece(clip)) return [];
    const found = whole.find(({ id }) => id === clip.id);
    if (!found) return [[clip.id, clip] as const];
    // Only the place, the window and the sound come from the recorded clip. Its other fields stay
    // as carried.
    const { startBeat, lengthBeats, contentOffsetBeats, audioState } = found;
    return [[clip.id, { ...clip, startBeat, lengthBeats, contentOffsetBeats, audioState }] as const];
  });
  return { ...basis, before: { ...basis.before, clips: Object.fromEntries(clips) } };
}

const isAbout = ({ id }: ClipRecord, op: ProjectOperation) => targetsOf(op).some((target) => target.id === id);

const isOver =
  (clip: ClipRecord) =>
  ({ trackId, startBeat, lengthBeats }: ClipRecord): boolean =>
    trackId === clip.trackId && clipsOverlap(startBeat, lengthBeats, clip.startBeat, clip.lengthBeats);

/** Whether the operations put another clip there. */
function placeOver(live: EngineProjectSnapshot, clip: ClipRecord, ops: readonly ProjectOperation[]): boolean {
  // Replays the operations on a project with the whole clip in it and without what they created.
  // Say the clip spans beats 0 to 8 and they create another at 4 to 6: that one is taken out,
  // comes back with the replay and overlaps, so the answer is true. A piece with the clip's own
  // content does not count.
  const made = new Set(ops.flatMap(createdIds));
  const found = { ...live, clips: [clip, ...live.clips.filter(({ id }) => !made.has(id))] };
  return afterOps(found, ops).clips.some((each) => isOver(clip)(each) && !haveSameContent(each, clip));
}
