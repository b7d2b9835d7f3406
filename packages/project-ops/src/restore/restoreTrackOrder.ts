import type { TrackRecord } from "../records.ts";
import { findTrack } from "../workingSnapshot.ts";
import { attemptOperations, type Trial } from "./trial.ts";

/** Brings the given tracks to their places; the others fill the gaps in the order that they have. */
export function restoreTrackOrder(trial: Trial, wanted: readonly Pick<TrackRecord, "id" | "orderIndex">[]): void {
  const places = wanted.filter(({ id }) => findTrack(trial.snapshot, id)).sort((a, b) => a.orderIndex - b.orderIndex);
  const placedIds = new Set(places.map(({ id }) => id));
  const order = trial.snapshot.tracks.map(({ id }) => id).filter((id) => !placedIds.has(id));
  for (const { id, orderIndex } of places) order.splice(orderIndex, 0, id);

  // From the front on, so that no later move shifts a track that is in its place.
  for (const [orderIndex, trackId] of order.entries()) {
    if (trial.snapshot.tracks[orderIndex]?.id === trackId) continue;
    attemptOperations(trial, [{ type: "track.update", trackId, updates: { orderIndex } }]);
  }
}
