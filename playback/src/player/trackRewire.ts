import type { NotesByTrack } from "../host/index.ts";
import type { EngineTrackRouting } from "../plans/index.ts";

/** By track, the kind of its instrument and which it is. */
export type TrackInstrumentSnapshot = ReadonlyMap<string, string>;

export type WirePlan =
  | { readonly kind: "full" }
  /** The wiring is right. The samples of new notes may be missing all the same. */
  | { readonly kind: "skip" }
  /** Only these tracks are wired anew; none when tracks were only removed. */
  | { readonly kind: "tracks"; readonly trackIds: readonly string[] };

/** For a track that the engine has no room for. */
const UNROUTED = "track";

export function buildTrackInstrumentSnapshot(
  trackIds: readonly string[],
  instrumentsByTrack: Readonly<Record<string, string | undefined>>,
  routings: readonly EngineTrackRouting[],
): TrackInstrumentSnapshot {
  const routed = routings.map(({ trackId, isSynthetic }) => {
    return [trackId, `${isSynthetic ? "synth" : "sampler"}:${instrumentsByTrack[trackId] ?? ""}`] as const;
  });
  return new Map([...trackIds.map((trackId) => [trackId, UNROUTED] as const), ...routed]);
}

/** How much of the engine's wiring has to be done anew. */
export function decideTrackRewire({
  lastSnapshot,
  snapshot,
  reassignedTracks,
  isTrackRouted,
}: {
  /** Null when nothing that was wired can be relied on. */
  readonly lastSnapshot: TrackInstrumentSnapshot | null;
  readonly snapshot: TrackInstrumentSnapshot;
  /** They have got another instrument, or the same one anew. */
  readonly reassignedTracks: ReadonlyMap<string, unknown>;
  readonly isTrackRouted: (trackId: string) => boolean;
}): WirePlan {
  if (!lastSnapshot) return { kind: "full" };
  const trackIds = [...snapshot].flatMap(([trackId, instrument]) => {
    const isLost = instrument !== UNROUTED && !isTrackRouted(trackId);
    return instrument !== lastSnapshot.get(trackId) || reassignedTracks.has(trackId) || isLost ? trackId : [];
  });
  const hasLostTracks = [...lastSnapshot.keys()].some((trackId) => !snapshot.has(trackId));
  return trackIds.length > 0 || hasLostTracks ? { kind: "tracks", trackIds: trackIds.sort() } : { kind: "skip" };
}

/** Those that play, then the others, each once. */
export function trackIdsWithNotes(notesByTrack: NotesByTrack, others: readonly string[] = []): readonly string[] {
  const playing = Object.keys(notesByTrack).filter((trackId) => notesByTrack[trackId]!.length > 0);
  return [...new Set([...playing, ...others])].filter((trackId) => trackId !== "");
}
