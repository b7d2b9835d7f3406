import { type EffectDescriptor, effectLatencyFrames, type PlaybackPlanTrack } from "@corvane/agent";

/** Delays the tracks whose effects are quicker, so that all of them sound together. */
export function compensateTrackLatency<Track extends Pick<PlaybackPlanTrack, "effects">>(
  tracks: readonly Track[],
  sampleRate: number,
): (Track & Pick<PlaybackPlanTrack, "latencySamples" | "pdcDelaySeconds">)[] {
  if (!Number.isFinite(sampleRate) || sampleRate <= 0) return [...tracks];
  const latencies = tracks.map(({ effects }) => effectsLatencyFrames(effects, sampleRate));
  const longest = Math.max(0, ...latencies);
  return tracks.map((track, index) => {
    const latencySamples = latencies[index];
    const missing = longest - latencySamples;
    return { ...track, latencySamples, ...(missing > 0 && { pdcDelaySeconds: missing / sampleRate }) };
  });
}

/** As much as the slowest of them; it isn't added up. */
export const effectsLatencyFrames = (effects: readonly (EffectDescriptor | null)[], sampleRate: number): number =>
  Math.max(0, ...effects.map((effect) => (effect?.enabled ? effectLatencyFrames(effect, sampleRate) : 0)));
