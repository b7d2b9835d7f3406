/*
 * Keeps the window that an audio clip cuts from its source, in seconds, within the asset and
 * within the limits of a valid state. Windows given in beats are first turned into seconds, and
 * rescaled ones are multiplied by a tempo ratio; both then pass through the same clamp, which
 * alone decides what is valid. The functions are pure: they return new states and leave their
 * arguments as they are.
 */
import { clampNumber, type ProjectAssetReference } from "@corvane/sound-catalog";
import {
  AUDIO_CLIP_GAIN_MAX_DB,
  AUDIO_CLIP_GAIN_MIN_DB,
  AUDIO_CLIP_STATE_VERSION,
  AUDIO_CLIP_TIME_EPSILON_SECONDS,
  type AudioClipStateV1,
  sourceWindowEnd,
} from "./audioClipState.ts";
import { audioBeatsToSeconds, finiteOr, type ProjectTempo } from "./audioTime.ts";
import type { ClipRecord } from "./records.ts";

/** What an asset says of its length, if it does. */
type SourceAsset = Pick<ProjectAssetReference, "durationSeconds"> | null | undefined;

export interface SourceClip {
  readonly asset?: SourceAsset;
  readonly audioState?: AudioClipStateV1 | null;
}

/**
 * The duration of 0 is no valid window. createAudioClipState overwrites it, and on the way through
 * migration it is either replaced or raised by the clamp.
 */
const UNEDITED_STATE: AudioClipStateV1 = {
  version: AUDIO_CLIP_STATE_VERSION,
  sourceStartSeconds: 0,
  sourceDurationSeconds: 0,
  gainDb: 0,
  reversed: false,
  fadeInSeconds: 0,
  fadeOutSeconds: 0,
};

/** The nearest valid state. An asset that doesn't tell its duration has no end. */
export function clampAudioClipState(state: AudioClipStateV1, asset: SourceAsset): AudioClipStateV1 {
  const assetDuration = knownDuration(asset) ?? Number.POSITIVE_INFINITY;
  // An asset shorter than the epsilon is its own shortest window, so the lower limit can't exceed
  // the asset.
  const shortest = Math.min(AUDIO_CLIP_TIME_EPSILON_SECONDS, assetDuration);
  // Leaves room for the shortest window: 10 seconds give 9.999999. The cap keeps the limit finite
  // when the asset has no end.
  const latestStart = Math.min(Math.max(0, assetDuration - shortest), Number.MAX_SAFE_INTEGER);
  const sourceStartSeconds = clampNumber(state.sourceStartSeconds, 0, latestStart, 0);
  // Depends on the clamped start, so the start has to be settled before the duration, and the
  // duration before the fades, which may not outlast it.
  const available = Math.min(assetDuration - sourceStartSeconds, Number.MAX_SAFE_INTEGER);
  const sourceDurationSeconds = clampNumber(state.sourceDurationSeconds, shortest, available, shortest);
  // A missing or non-finite length counts as 0, and a crossfade that isn't longer than 0 is left
  // out below, key and all.
  const crossfadeSeconds = finiteOr(state.crossfadeToNext?.durationSeconds, 0);
  return {
    version: AUDIO_CLIP_STATE_VERSION,
    sourceStartSeconds,
    sourceDurationSeconds,
    gainDb: clampAudioGainDb(state.gainDb),
    reversed: Boolean(state.reversed),
    fadeInSeconds: clampNumber(state.fadeInSeconds, 0, sourceDurationSeconds, 0),
    fadeOutSeconds: clampNumber(state.fadeOutSeconds, 0, sourceDurationSeconds, 0),
    ...(state.crossfadeToNext &&
      crossfadeSeconds > 0 && {
        crossfadeToNext: { nextClipId: state.crossfadeToNext.nextClipId, durationSeconds: crossfadeSeconds },
      }),
  };
}

export function clampAudioGainDb(db: number): number {
  return clampNumber(db, AUDIO_CLIP_GAIN_MIN_DB, AUDIO_CLIP_GAIN_MAX_DB, 0);
}

export function knownDuration(asset: SourceAsset): number | undefined {
  // A duration of zero, a negative one and one that isn't finite all count as unknown.
  const duration = finiteOr(asset?.durationSeconds, 0);
  return duration > 0 ? duration : undefined;
}

/** The whole asset, as it is. */
export function createAudioClipState(asset: SourceAsset): AudioClipStateV1 {
  const sourceDurationSeconds = knownDuration(asset);
  // The clamp can do without a known end, but the whole of an asset can't be stated without one.
  if (sourceDurationSeconds === undefined) {
    throw new Error("A new audio clip requires a known positive asset duration");
  }
  return { ...UNEDITED_STATE, sourceDurationSeconds };
}

/** The state of a clip from the time when audio, too, was cut in beats. */
export function migrateLegacyAudioClipState(
  { asset, contentOffsetBeats, lengthBeats }: Pick<ClipRecord, "contentOffsetBeats" | "lengthBeats"> & SourceClip,
  tempo: ProjectTempo,
): AudioClipStateV1 | undefined {
  if (!asset) return undefined;
  return audioStateFromLegacyWindow(UNEDITED_STATE, { contentOffsetBeats, lengthBeats }, tempo, asset);
}

export function audioStateFromLegacyWindow(
  base: AudioClipStateV1,
  { contentOffsetBeats, lengthBeats }: { readonly contentOffsetBeats?: number; readonly lengthBeats?: number },
  tempo: ProjectTempo,
  asset: SourceAsset,
): AudioClipStateV1 {
  if (contentOffsetBeats === undefined && lengthBeats === undefined) return clampAudioClipState(base, asset);
  // A crossfade doesn't outlive a window given in beats, even if the seconds come out the same.
  const { crossfadeToNext, ...kept } = base;
  // Compared with undefined because 0 beats is a real offset. A field that isn't given keeps the
  // seconds of the base.
  const state = {
    ...kept,
    ...(contentOffsetBeats !== undefined && { sourceStartSeconds: audioBeatsToSeconds(contentOffsetBeats, tempo) }),
    ...(lengthBeats !== undefined && { sourceDurationSeconds: audioBeatsToSeconds(lengthBeats, tempo) }),
  };
  return clampAudioClipState(state, asset);
}

/** The same beats at another tempo, which is what a clip of that time kept. */
export function rescaleAudioWindowForTempo(
  state: AudioClipStateV1,
  asset: SourceAsset,
  oldTempo: number,
  newTempo: number,
): AudioClipStateV1 {
  // Seconds are beats * 60 / tempo, so the same beats last old / new times as long: from 120 to
  // 60, a start at 1 second moves to 2. Tempos below 1 count as 1, which rules out a division by
  // zero.
  const ratio = Math.max(1, oldTempo) / Math.max(1, newTempo);
  // The longer window may leave the asset: start 4 and duration 2, doubled in an asset of 10
  // seconds, are 8 and 4, and the duration is cut to 2. Fades stay in seconds unless they now
  // exceed it.
  return clampAudioClipState(
    {
      ...state,
      sourceStartSeconds: state.sourceStartSeconds * ratio,
      sourceDurationSeconds: state.sourceDurationSeconds * ratio,
    },
    asset,
  );
}

/** The source that a clip hides before and after what is heard, in the direction of the timeline. */
export function audioSourceHandles({ asset, audioState }: SourceClip): {
  readonly beforeSeconds: number;
  readonly afterSeconds: number;
} {
  if (!audioState || !asset) return { beforeSeconds: 0, afterSeconds: 0 };
  const state = clampAudioClipState(audioState, asset);
  const assetEnd = Math.max(sourceWindowEnd(state), finiteOr(asset.durationSeconds, 0));
  const head = state.sourceStartSeconds;
  const tail = Math.max(0, assetEnd - head - state.sourceDurationSeconds);
  // Reversed, the end of the source is heard first, so what lies behind the window in the source
  // comes before it on the timeline.
  return state.reversed ? { beforeSeconds: tail, afterSeconds: head } : { beforeSeconds: head, afterSeconds: tail };
}
