import { randomUUID } from "node:crypto";
import {
  buildTrackCreateOps,
  type EngineProjectSnapshot,
  exists,
  findTrack,
  firstAvailableDisplayName,
  locallyCreatedIds,
  type OperationOf,
  type ProjectOperation,
  targetsOf,
  trackNames,
} from "@corvane/project-ops";

/**
 * The operations with their new clips on tracks of their own, each like the one that the clip was made for: others have
 * taken the place there. Null when they make no clip on a track that is there, or that the user sees (`shown`) since a
 * waiting entry makes it. `waiting` are all that are to be applied.
 */
export function onTracksOfTheirOwn(
  ops: readonly ProjectOperation[],
  present: EngineProjectSnapshot,
  shown: EngineProjectSnapshot,
  waiting: readonly ProjectOperation[],
): readonly ProjectOperation[] | null {
  const names = trackNames(present);
  const replaced = new Map<string, string>();
  const created: ProjectOperation[] = [];
  const made = locallyCreatedIds([...waiting, ...ops]);
  const trackOf = ({ clip }: OperationOf<"clip.create">) =>
    findTrack(present, clip.trackId) ?? findTrack(shown, clip.trackId);
  // Where the new clip was to replace others, these may be gone already.
  const possible = ops.filter(
    (op) =>
      (op.type === "clip.create" && trackOf(op)) ||
      targetsOf(op).every((target) => made.has(target.id) || exists(present, target)),
  );
  const moved = possible.map((op) => {
    const track = op.type === "clip.create" && trackOf(op);
    if (!track) return op;
    let trackId = replaced.get(track.id);
    if (!trackId) {
      trackId = randomUUID();
      replaced.set(track.id, trackId);
      const name = firstAvailableDisplayName(track.name, names);
      names.push(name);
      const orderIndex = (track.orderIndex ?? 0) + 1;
      // Only one of the two goes on recording.
      const own = { ...track, id: trackId, name, orderIndex, recordArmed: false, monitorEnabled: false };
      created.push(...buildTrackCreateOps(own));
    }
    return { ...op, clip: { ...op.clip, trackId } };
  });
  return created.length > 0 ? [...created, ...moved] : null;
}

/**
 * The operations without those that cut or delete other clips to make room, which new clips on tracks of their own don't
 * need. Null when there are none.
 */
export function withoutMakingRoom(ops: readonly ProjectOperation[]): readonly ProjectOperation[] | null {
  const made = locallyCreatedIds(ops);
  const rest = ops.filter((op) => !makesRoom(op) || made.has(op.clipId));
  return rest.length < ops.length ? rest : null;
}

function makesRoom(op: ProjectOperation): op is OperationOf<"clip.delete" | "clip.update"> {
  return op.type === "clip.delete" || (op.type === "clip.update" && op.patch.ravoscript === undefined);
}
