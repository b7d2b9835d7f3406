/** Asks for the plan that plays to follow a change. */
export interface PlaybackAudioRequest {
  reason: string;
  /** The tracks that have got another instrument. */
  instrumentTrackIds: readonly string[];
  /** In place of the project's tempo, while that is being dragged. */
  tempoOverrideBpm?: number;
  /** Clips were moved, or the list of tracks or the meter has changed. */
  geometry?: true;
}

/** One request that asks for what both have asked for. */
export function mergePlaybackAudioRequests(
  previous: PlaybackAudioRequest | null,
  next: PlaybackAudioRequest,
): PlaybackAudioRequest {
  const tempoOverrideBpm = next.tempoOverrideBpm ?? previous?.tempoOverrideBpm;
  const geometry = next.geometry ?? previous?.geometry;
  return {
    reason: next.reason,
    instrumentTrackIds: [...new Set([...(previous?.instrumentTrackIds ?? []), ...next.instrumentTrackIds])],
    ...(tempoOverrideBpm !== undefined && { tempoOverrideBpm }),
    ...(geometry && { geometry }),
  };
}
