import type { LocalProjectOperation } from "@corvane/agent";
import { type ClipRecord, type EngineProjectSnapshot, findClip } from "@corvane/project-ops";
import { readLocalMutationReceipt, withLocalMutationReceipt } from "../../mutationReceipt.ts";
import type { LocalProjectStore } from "../store.ts";
import { confirmedClipEditsSince } from "./acceptedOperations.ts";
import type { WaitingEntry } from "./carriedNotes.ts";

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
  for (const { ops, metadata } of [...confirmedClipEditsSince(store, projectId, revision), ...pending]) {
    const isMaking = ops.some(({ type }) => type === "clip.create");
    const made = isMaking ? readLocalMutationReceipt(metadata)?.revert.afterSnapshots.clips : undefined;
    for (const op of ops) {
      const from = op.type === "clip.create" && made?.[op.clip.id]?.trackId;
      if (from && from !== op.clip.trackId) moves.set(op.clip.id, { from, to: op.clip.trackId });
      // What is cut off such a clip lies there as well.
      const source = op.type === "clip.split" && moves.get(op.clipId);
      if (source) moves.set(op.createdClipId, source);
    }
  }
  return moves;
}

/**
 * The entry as if it had found such clips on their new tracks: otherwise it would seem that others have moved them there, and what
 * it does with them would be left undone.
 */
export function withOwnMoves(
  live: EngineProjectSnapshot,
  entry: WaitingEntry,
  findMoves: () => OwnMoves,
): WaitingEntry {
  const receipt = readLocalMutationReceipt(entry.metadata);
  if (!receipt) return entry;
  const { beforeSnapshots, afterSnapshots } = receipt.revert;
  const trackOf = ({ id, trackId }: ClipRecord) => findClip(live, id)?.trackId ?? trackId;
  if (Object.values(beforeSnapshots.clips).every((clip) => trackOf(clip) === clip.trackId)) return entry;
  const moves = findMoves();
  const moved = (clip: ClipRecord): ClipRecord => {
    const { from, to } = moves.get(clip.id) ?? {};
    const isThere = (findClip(live, clip.id)?.trackId ?? to) === to;
    return to && isThere && clip.trackId === from ? { ...clip, trackId: to } : clip;
  };
  const withMoved = (side: typeof beforeSnapshots) => ({
    ...side,
    clips: Object.fromEntries(Object.entries(side.clips).map(([id, clip]) => [id, moved(clip)])),
  });
  const sides = { beforeSnapshots: withMoved(beforeSnapshots), afterSnapshots: withMoved(afterSnapshots) };
  const revert = { ...receipt.revert, ...sides };
  return { ...entry, metadata: withLocalMutationReceipt(entry.metadata, { ...receipt, revert }) };
}
