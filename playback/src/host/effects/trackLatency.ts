import { EFFECT_KIND_NUMBERS, type EffectDescriptor, effectDelayFrames, type PlaybackPlanTrack } from "@corvane/agent";

const DISTORTION_OVERSAMPLING_FRAMES = 6;
const MAX_LOOKAHEAD_FRAMES = 255;
const DEFAULT_LOOKAHEAD_MS = 2;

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
  Math.max(0, ...effects.map((each) => latencyOf(each, sampleRate)));

function latencyOf(effect: EffectDescriptor | null, sampleRate: number): number {
  if (!effect?.enabled) return 0;
  if (effect.kind === "distortion") return effect.quality >= 0.5 ? DISTORTION_OVERSAMPLING_FRAMES : 0;
  if (effect.kind !== "limiter" || effect.mode !== 1) return 0;
  const { lookaheadMs = DEFAULT_LOOKAHEAD_MS } = effect;
  const memory = effectDelayFrames(EFFECT_KIND_NUMBERS.limiter, sampleRate);
  const frames = Math.ceil(singlePrecisionFrames(lookaheadMs, sampleRate));
  return Math.max(1, Math.min(frames, memory - 1, MAX_LOOKAHEAD_FRAMES));
}

/** The engine counts in single precision, where 2 ms at 48 kHz are a little more than 96 frames. */
function singlePrecisionFrames(milliseconds: number, sampleRate: number): number {
  const seconds = Math.fround(Math.fround(milliseconds) * Math.fround(0.001));
  return Math.fround(seconds * Math.fround(sampleRate));
}
