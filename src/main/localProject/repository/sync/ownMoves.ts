import type { LocalProjectOperation, OperationMetadata } from "@corvane/agent";
import { type ClipRecord, type EngineProjectSnapshot, findClip } from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import type { LocalProjectStore } from "../store.ts";
import { confirmedClipEditsSince } from "./acceptedOperations.ts";

/** The track for which a clip was made here, and the one that it got since others had taken its place. */
interface OwnMove {
  readonly from: string;
  readonly to: string;
}

export type OwnMoves = ReadonlyMap<string, OwnMove>;

/** The clips that went to new tracks, by what waits here or what the service has got of it since. */
export function readOwnMoves(
  store: LocalProjectStore,
  projectId: string,
  pending: readonly LocalProjectOperation[],
): OwnMoves {
  const revision = Math.min(...pending.map(({ baseRevision }) => baseRevision));
  const moves = new Map<string, OwnMove>();
  const goAlong = (sourceId: string, madeId: string) => {
    const move = moves.get(sourceId);
    if (move) moves.set(madeId, move);
  };
  for (const { ops, metadata } of [...confirmedClipEditsSince(store, projectId, revision), ...pending]) {
    const isMaking = ops.some(({ type }) => type === "clip.create");
    const made = isMaking ? readLocalMutationReceipt(metadata)?.revert.afterSnapshots.clips : undefined;
    for (const op of ops) {
      const from = op.type === "clip.create" && made?.[op.clip.id]?.trackId;
      if (from && from !== op.clip.trackId) moves.set(op.clip.id, { from, to: op.clip.trackId });
      // What is cut off such a clip, or copied from it, lies there as well.
      if (op.type === "clip.split") goAlong(op.clipId, op.createdClipId);
      if (op.type === "clip.duplicate" && !op.trackId) goAlong(op.sourceClipId, op.newClipId);
    }
  }
  return moves;
}

/**
 * The project with such clips on the tracks for which they were made, as the entry had found them: otherwise it would seem that
 * others have moved them, and what it does with them would be left undone.
 */
export function withoutOwnMoves(
  live: EngineProjectSnapshot,
  metadata: OperationMetadata | undefined,
  findMoves: () => OwnMoves,
): EngineProjectSnapshot {
  const found = readLocalMutationReceipt(metadata)?.revert.beforeSnapshots.clips ?? {};
  const isElsewhere = ({ id, trackId }: ClipRecord) => (findClip(live, id)?.trackId ?? trackId) !== trackId;
  if (!Object.values(found).some(isElsewhere)) return live;
  const moves = findMoves();
  const clips = live.clips.map((clip) => {
    const move = moves.get(clip.id);
    // An entry that was made later has found it on its new track.
    const isOwn = move?.to === clip.trackId && move.from === found[clip.id]?.trackId;
    return isOwn ? { ...clip, trackId: move.from } : clip;
  });
  return { ...live, clips };
}
