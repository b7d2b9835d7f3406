import type { EditArrangementOperation } from "@corvane/agent-contracts";
import {
  type ClipRecord,
  type EngineProjectSnapshot,
  normalizeDisplayName,
  type OperationOf,
  type ProjectOperation,
} from "@corvane/project-ops";
import { pickDefined } from "@corvane/sound-catalog";

type ClipMove = OperationOf<"clip.move" | "clip.transfer" | "clip.update">;

export const isMove = (operation: ProjectOperation): operation is ClipMove =>
  operation.type === "clip.move" || operation.type === "clip.transfer" || operation.type === "clip.update";

/** The edits one by one, but those of these kinds that follow on each other together. */
export function withMovesTogether(
  edits: readonly EditArrangementOperation[],
  kinds: readonly EditArrangementOperation["op"][],
): readonly (readonly EditArrangementOperation[])[] {
  const steps: EditArrangementOperation[][] = [];
  for (const edit of edits) {
    const last = steps.at(-1);
    if (kinds.includes(edit.op) && last?.[0] && kinds.includes(last[0].op)) last.push(edit);
    else steps.push([edit]);
  }
  return steps;
}

/**
 * Puts moves in an order in which no clip ever lies on another or has the name of another on its track, though they may
 * take each other's places. Where they go in a circle, one of them steps aside behind its track's last clip. What has no
 * room in the end is left for the store to refuse.
 */
export function orderMoves(
  operations: readonly ProjectOperation[],
  { clips }: EngineProjectSnapshot,
): readonly ProjectOperation[] {
  const moves = operations.filter(isMove);
  // Who moves a clip twice has thought of an order. One alone may be a new name for a clip that lies on another already.
  if (moves.length < 2 || new Set(moves.map(({ clipId }) => clipId)).size < operations.length) return operations;
  const places = new Map(clips.map((clip) => [clip.id, clip]));
  const ordered: ClipMove[] = [];
  const aside = new Set<string>();
  const onTrack = (trackId: string) => [...places.values()].filter((clip) => clip.trackId === trackId);
  function hasRoom(move: ClipMove): boolean {
    const before = places.get(move.clipId)!;
    const { id, trackId, startBeat, lengthBeats, name } = movedClip(before, move);
    const isNew = trackId !== before.trackId || name !== before.name;
    return !onTrack(trackId).some(
      (other) =>
        other.id !== id &&
        ((other.startBeat < startBeat + lengthBeats && startBeat < other.startBeat + other.lengthBeats) ||
          (isNew && keyOf(other) === keyOf({ name }))),
    );
  }
  function add(move: ClipMove): void {
    ordered.push(move);
    places.set(move.clipId, movedClip(places.get(move.clipId)!, move));
  }

  const waiting = [...moves];
  while (waiting.length > 0) {
    const next = waiting.findIndex(hasRoom);
    if (next >= 0) {
      add(waiting.splice(next, 1)[0]!);
      continue;
    }
    const index = waiting.findIndex(({ clipId }) => !aside.has(clipId));
    const blocked = waiting[index];
    if (!blocked) return [...ordered, ...waiting];
    const { clipId } = blocked;
    const { trackId, name, startBeat: formerBeat } = places.get(clipId)!;
    const startBeat = Math.max(...onTrack(trackId).map((clip) => clip.startBeat + clip.lengthBeats));
    aside.add(clipId);
    if (blocked.type === "clip.move") {
      add({ ...blocked, startBeat });
    } else {
      // Its name may be the other's, too.
      const { expectedVersion } = patchOf(blocked);
      const patch = { expectedVersion, name, startBeat: formerBeat, ...placeOf(blocked) };
      add({ type: "clip.update", clipId, patch: { expectedVersion, name: clipId, startBeat } });
      waiting[index] = { type: "clip.update", clipId, patch };
    }
  }
  return ordered;
}

const keyOf = ({ name }: Pick<ClipRecord, "name">) => normalizeDisplayName(name)?.key;

const patchOf = (move: ClipMove): OperationOf<"clip.update">["patch"] =>
  move.type === "clip.update" ? move.patch : move;

type Place = Pick<ClipRecord, "trackId" | "startBeat" | "contentOffsetBeats" | "name">;

function placeOf(move: ClipMove): Partial<Place> {
  const { trackId, startBeat, contentOffsetBeats, name } = patchOf(move);
  return pickDefined({ trackId, startBeat, contentOffsetBeats, name }) as Partial<Place>;
}

export const movedClip = (clip: ClipRecord, move: ClipMove): ClipRecord => ({ ...clip, ...placeOf(move) });
