import type { OperationMetadata, ReturnedTrack } from "@corvane/agent";
import { type EngineProjectSnapshot, findTrack, type ProjectOperation } from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";

export interface WithKeptTracks {
  readonly ops: readonly ProjectOperation[];
  readonly tracks: readonly ReturnedTrack[];
}

/**
 * Somebody deletes a track while another person records on it. Whoever deleted it never saw that recording: only the clips
 * that they saw go, and the track stays for the others.
 */
export function keepTracksOfOthers(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
): WithKeptTracks {
  const receipt = ops.some(deletesTrack) ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return { ops, tracks: [] };
  const deleted = new Set(receipt.deletedClipIds);
  const seen = deleted.union(new Set(receipt.affectedClipIds));
  const tracks: ReturnedTrack[] = [];
  const kept = ops.flatMap((op): readonly ProjectOperation[] => {
    const track = deletesTrack(op) && findTrack(live, op.trackId);
    if (!track) return [op];
    const clipIds = live.clips.filter(({ trackId }) => trackId === track.id).map(({ id }) => id);
    if (clipIds.every((id) => seen.has(id))) return [op];
    tracks.push({ trackId: track.id, name: track.name });
    const gone = clipIds.filter((id) => deleted.has(id));
    return gone.length > 0 ? gone.map((clipId) => ({ type: "clip.delete", clipId })) : [leaveTrack(track.id)];
  });
  return { ops: kept, tracks };
}

/** Whether others have put clips on a track that the waiting operations delete. */
export function mustKeepTracks(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): boolean {
  const deleted = deletedTrackIds(operations);
  if (deleted.size === 0) return false;
  const clipsOn = ({ clips }: EngineProjectSnapshot) =>
    new Set(clips.filter(({ trackId }) => trackId && deleted.has(trackId)).map(({ id }) => id));
  return !clipsOn(after).isSubsetOf(clipsOn(before));
}

export function deletedTrackIds(operations: readonly ProjectOperation[]): ReadonlySet<string> {
  return new Set(operations.filter(deletesTrack).map(({ trackId }) => trackId));
}

/** An entry that has nothing left to do still has to do something: the service takes no empty one. */
export function leaveTrack(trackId: string): ProjectOperation {
  return { type: "track.update", trackId, updates: {} };
}

function deletesTrack(op: ProjectOperation): op is Extract<ProjectOperation, { type: "track.delete" }> {
  return op.type === "track.delete";
}
