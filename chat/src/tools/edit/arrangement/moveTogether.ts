import type { EditArrangementOperation } from "@corvane/agent-contracts";
import type { EngineProjectSnapshot, ProjectOperation } from "@corvane/project-ops";

type ClipMove = Extract<ProjectOperation, { type: "clip.move" }> & { readonly startBeat: number };

const isMove = (operation: ProjectOperation): operation is ClipMove =>
  operation.type === "clip.move" && operation.startBeat !== undefined;

/** The edits one by one, but moves that follow on each other together. */
export function withMovesTogether(
  edits: readonly EditArrangementOperation[],
): readonly (readonly EditArrangementOperation[])[] {
  const steps: EditArrangementOperation[][] = [];
  for (const edit of edits) {
    const last = steps.at(-1);
    if (edit.op === "move" && last?.[0]?.op === "move") last.push(edit);
    else steps.push([edit]);
  }
  return steps;
}

/**
 * Puts moves in an order in which no clip ever lies on another, though they may take each other's places. Where they go in
 * a circle, one of them steps aside behind the track's last clip. What has no room in the end is left for the store to refuse.
 */
export function orderMoves(
  operations: readonly ProjectOperation[],
  { clips }: EngineProjectSnapshot,
): readonly ProjectOperation[] {
  const moves = operations.filter(isMove);
  // Who moves a clip twice has thought of an order.
  if (new Set(moves.map(({ clipId }) => clipId)).size < operations.length) return operations;
  const places = new Map(clips.map((clip) => [clip.id, clip]));
  const ordered: ClipMove[] = [];
  const aside = new Set<string>();
  const onTrackOf = ({ clipId }: ClipMove) => {
    const { trackId } = places.get(clipId)!;
    return [...places.values()].filter((clip) => clip.trackId === trackId);
  };
  function hasRoom(move: ClipMove): boolean {
    const end = move.startBeat + places.get(move.clipId)!.lengthBeats;
    return !onTrackOf(move).some(
      ({ id, startBeat, lengthBeats }) =>
        id !== move.clipId && startBeat < end && move.startBeat < startBeat + lengthBeats,
    );
  }
  function add(move: ClipMove): void {
    ordered.push(move);
    places.set(move.clipId, { ...places.get(move.clipId)!, startBeat: move.startBeat });
  }

  const waiting = [...moves];
  while (waiting.length > 0) {
    const next = waiting.findIndex(hasRoom);
    if (next >= 0) {
      add(waiting.splice(next, 1)[0]!);
      continue;
    }
    const blocked = waiting.find(({ clipId }) => !aside.has(clipId));
    if (!blocked) return [...ordered, ...waiting];
    aside.add(blocked.clipId);
    add({ ...blocked, startBeat: Math.max(...onTrackOf(blocked).map((clip) => clip.startBeat + clip.lengthBeats)) });
  }
  return ordered;
}
