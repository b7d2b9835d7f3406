/*
 * Prepares a batch so that its clips find room, evening out gaps and overlaps no larger than a
 * rounding. Starts that miss a recording's end by a touch are moved onto it, then ends that reach
 * a touch into the next clip are trimmed, and the moves are put in order last. Trims come first in
 * the result, since the moves rely on the shortened clips. The given state is only read; trials
 * work on snapshots of their own.
 */
import {
  applyProjectOperations,
  type ClipRecord,
  type EngineProjectSnapshot,
  type OperationOf,
  type ProjectOperation,
  secondsToAudioBeats,
} from "@corvane/project-ops";
import { isMove, movedClip, orderMoves } from "./moveTogether.ts";
import { ROUNDING_SECONDS, withoutRoundedEnd } from "./roundedEnds.ts";

type Operations = readonly ProjectOperation[];

/** The operations in an order in which they can be done, with what makes room for them. */
export function placeClips(asked: Operations, state: EngineProjectSnapshot): Operations {
  const operations = closeRoundedGaps(asked, state);
  const trims = trimRoundedEnds(operations, state);
  if (trims.length === 0) return orderMoves(operations, state);
  try {
    // The ordering judges room by the lengths in its snapshot. With the untrimmed ones, a clip
    // that overlaps by a rounding would count as blocked.
    const { snapshot } = applyProjectOperations(state, trims, { guardPolicy: "latest" });
    return [...trims, ...orderMoves(operations, snapshot)];
  } catch {
    // What a faster tempo has laid over another can't be trimmed before it is moved: the next one begins behind it.
    return orderMoves(closeRoundedGaps(asked, state, { hasOverlaps: true }), state);
  }
}

/**
 * A recording's length has many digits, and the agent's beats are rounded: one that is to go on from another can begin a
 * touch behind it. Those two would no longer meet, and lose their crossfade.
 */
function closeRoundedGaps(
  operations: Operations,
  { clips, project }: EngineProjectSnapshot,
  { hasOverlaps = false } = {},
): Operations {
  const places = new Map(clips.map((clip) => [clip.id, clip]));
  const placed = operations.flatMap((operation, index) => {
    const isCopy = operation.type === "clip.duplicate";
    if (!isCopy && !isMove(operation)) return [];
    const clip = places.get(isCopy ? operation.sourceClipId : operation.clipId);
    if (!clip) return [];
    const place = { ...clip, ...(isCopy ? placeOfCopy(operation, clip) : movedClip(clip, operation)) };
    const id = isCopy ? operation.newClipId : clip.id;
    // Later operations build on this place, so a copy made in this batch can be moved by a
    // following operation.
    places.set(id, place);
    // Only recordings that begin at another beat than before are candidates; one that changes its
    // track and keeps its beat is left as it is.
    return place.audioState && place.startBeat !== clip.startBeat ? [{ id, index, startBeat: place.startBeat }] : [];
  });
  const rounding = secondsToAudioBeats(ROUNDING_SECONDS, project.tempo);
  const closed = [...operations];
  // Going from left to right lets a correction carry on. Say a recording ends at 7.9995 and two
  // others, the first 4 beats long, go to 8 and 12: the first snaps to 7.9995 and now ends at
  // 11.9995, so the second snaps there. In reverse order the second would find an end at exactly
  // 12, stay, and be left with a gap.
  for (const { id, index, startBeat } of placed.sort((a, b) => a.startBeat - b.startBeat)) {
    const clip = places.get(id)!;
    // Normally only ends before the start count. With `hasOverlaps`, an end slightly behind it
    // counts too, and the clip begins later instead of its neighbour being trimmed.
    const end = [...places.values()]
      .filter(({ trackId, audioState }) => trackId === clip.trackId && audioState)
      .map((other) => other.startBeat + other.lengthBeats)
      .find((beat) => (hasOverlaps ? beat !== startBeat : beat < startBeat) && Math.abs(startBeat - beat) <= rounding);
    if (end === undefined) continue;
    places.set(id, { ...clip, startBeat: end });
    closed[index] = startingAt(end, operations[index]!);
  }
  return closed;
}

/**
 * An update keeps its start inside the patch, while moves, transfers and copies have it at the top
 * level.
 */
const startingAt = (startBeat: number, operation: ProjectOperation): ProjectOperation =>
  operation.type === "clip.update"
    ? { ...operation, patch: { ...operation.patch, startBeat } }
    : ({ ...operation, startBeat } as ProjectOperation);

function trimRoundedEnds(operations: Operations, { clips, project }: EngineProjectSnapshot): Operations {
  const moved = new Set<string>();
  const placed = operations.flatMap((operation): ClipRecord[] => {
    // A copy stands for its clip, whose end it has.
    const isCopy = operation.type === "clip.duplicate";
    if (!isCopy && !isMove(operation)) return [];
    const clip = clips.find(({ id }) => id === (isCopy ? operation.sourceClipId : operation.clipId));
    if (!clip) return [];
    // The copy's place keeps the source's id, so a trim that it needs is made on the source before
    // the copying, and both end up shorter.
    if (isCopy) return [{ ...clip, ...placeOfCopy(operation, clip) }];
    const place = movedClip(clip, operation);
    if (place.startBeat === clip.startBeat && place.trackId === clip.trackId) return [];
    // Takes the clip's old place out of the comparison, which looks at the arrangement as it will
    // be after the moves.
    moved.add(clip.id);
    return [place];
  });
  const all = [...clips.filter(({ id }) => !moved.has(id)), ...placed];
  return [...new Set(placed.map(({ trackId }) => trackId))].flatMap((trackId) => {
    const inOrder = all.filter((clip) => clip.trackId === trackId).sort((a, b) => a.startBeat - b.startBeat);
    return inOrder.flatMap((clip, index): Operations => {
      const next = inOrder[index + 1];
      // Overlaps between two clips that this batch doesn't place are left alone.
      if (!next || !(placed.includes(clip) || placed.includes(next))) return [];
      // At 120 beats per minute the rounding of 0.001 seconds is 0.002 beats. A recording from 4
      // with 4.0005 beats before a clip at 8 is trimmed by 0.0005; one that reaches to 8.01 isn't,
      // and the overlap stays for the ordering to deal with.
      const window = withoutRoundedEnd(clip, next, project.tempo);
      if (!window) return [];
      return [{ type: "clip.update", clipId: clip.id, patch: { expectedVersion: clip.version, ...window } }];
    });
  });
}

const placeOfCopy = (
  { trackId, startBeat }: OperationOf<"clip.duplicate">,
  clip: ClipRecord,
): Pick<ClipRecord, "trackId" | "startBeat"> => ({
  trackId: trackId ?? clip.trackId,
  startBeat: startBeat ?? clip.startBeat,
});
