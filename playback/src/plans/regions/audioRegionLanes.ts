import {
  PLAYBACK_PLAN_MIN_DURATION_BEATS,
  type PlaybackAudioRegionEvent,
  type PlaybackEventLane,
  sanitizePlanId,
} from "@corvane/agent";
import {
  type AudioClipTiming,
  areAudioWindowsContiguous,
  audioGainLinear,
  resolveAudioClipTiming,
} from "@corvane/page/appState";
import { audioClipWindow } from "@corvane/page/project/read";
import { AUDIO_CLIP_TIME_EPSILON_SECONDS, collator } from "@corvane/project-ops";
import type { ProjectAssetReference } from "@corvane/sound-catalog";
import type { PlaybackClipRecord } from "../playbackProjectSnapshot.ts";

/** An audio clip as it lies on the timeline at the plan's tempo. */
interface PlacedAudioClip {
  readonly clip: PlaybackClipRecord;
  readonly asset: ProjectAssetReference;
  readonly timing: AudioClipTiming;
}

interface AudioRegionLanesInput {
  /** Of one track. */
  readonly clips: readonly PlaybackClipRecord[];
  readonly tempoBpm: number;
  readonly nextVoiceId: () => number;
  /** The host's buffer of a recording. */
  readonly bufferIdOf: (asset: ProjectAssetReference) => number;
  readonly omittedAssetIds?: readonly string[];
}

/** What of a clip sounds besides crossfades, and how long those at its ends are. */
interface AudibleClip extends PlacedAudioClip {
  readonly bodySeconds: number;
  readonly crossfadeIn: number;
  readonly crossfadeOut: number;
}

/** A lane for each clip that sounds, in the order of the timeline. */
export function buildAudioRegionLanes(input: AudioRegionLanesInput): PlaybackEventLane[] {
  const audible = audibleClips(placeClips(input));
  return audible.map((audibleClip, index) => {
    const { clip, asset, timing } = audibleClip;
    const id = sanitizePlanId(`${clip.clipId}-region`, "region");
    const event: PlaybackAudioRegionEvent = {
      kind: "audioRegion",
      eventId: id,
      key: id,
      bufferId: input.bufferIdOf(asset),
      voiceId: input.nextVoiceId(),
      ...regionOf(audibleClip, audible[index - 1], audible[index + 1]),
    };
    return {
      clipId: sanitizePlanId(clip.clipId, "clip"),
      contentOffsetBeats: 0,
      startBeat: clip.startBeat,
      lengthBeats: Math.max(PLAYBACK_PLAN_MIN_DURATION_BEATS, timing.lengthBeats),
      events: [event],
    };
  });
}

function placeClips({ clips, tempoBpm, omittedAssetIds = [] }: AudioRegionLanesInput): PlacedAudioClip[] {
  return clips
    .flatMap((clip) => {
      const window = audioClipWindow(clip, tempoBpm);
      if (!window || omittedAssetIds.includes(window.asset.assetId)) return [];
      return [{ clip, asset: window.asset, timing: resolveAudioClipTiming(window) }];
    })
    .sort(
      (a, b) =>
        a.timing.timelineStartSeconds - b.timing.timelineStartSeconds || collator.compare(a.clip.clipId, b.clip.clipId),
    );
}

/** A clip that lies over the end of the one before it silences that end. */
function audibleClips(placed: readonly PlacedAudioClip[]): AudibleClip[] {
  const crossfades = placed.map((clip, index) => {
    const next = placed[index + 1];
    return next ? audioCrossfadeSeconds(clip, next) : 0;
  });
  return placed
    .map((clip, index) => {
      const { timelineStartSeconds, timelineDurationSeconds } = clip.timing;
      const next = placed[index + 1];
      const crossfadeOut = crossfades[index]!;
      const room =
        next && isNoTime(crossfadeOut)
          ? next.timing.timelineStartSeconds - timelineStartSeconds
          : Number.POSITIVE_INFINITY;
      return {
        ...clip,
        bodySeconds: Math.min(timelineDurationSeconds, room),
        crossfadeIn: crossfades[index - 1] ?? 0,
        crossfadeOut,
      };
    })
    .filter(({ bodySeconds }) => !isNoTime(bodySeconds));
}

type RegionSound = Omit<PlaybackAudioRegionEvent, "kind" | "eventId" | "key" | "bufferId" | "voiceId">;

/** Half of each crossfade sounds beyond the cut, out of what the clip hides there. */
function regionOf(
  audible: AudibleClip,
  before: PlacedAudioClip | undefined,
  after: PlacedAudioClip | undefined,
): RegionSound {
  const { timing, bodySeconds, crossfadeIn, crossfadeOut } = audible;
  const { reversed, gainDb, fadeInSeconds, fadeOutSeconds } = timing.state;
  const bodyStart = reversed ? timing.endSeconds - bodySeconds : timing.startSeconds;
  const [head, tail] = reversed ? [crossfadeOut, crossfadeIn] : [crossfadeIn, crossfadeOut];
  const sourceStartSeconds = Math.max(0, bodyStart - head / 2);
  const durationSeconds = bodyStart + bodySeconds + tail / 2 - sourceStartSeconds;
  // Rounding can leave the whole a little shorter than a crossfade over all of it, or begin it just before the song.
  const within = (seconds: number) => Math.min(seconds, durationSeconds);
  const isShaped = (fade: number, crossfade: number) => !isNoTime(fade) || !isNoTime(crossfade);
  return {
    timelineStartSeconds: Math.max(0, timing.timelineStartSeconds - crossfadeIn / 2),
    sourceStartSeconds,
    durationSeconds,
    gain: audioGainLinear(gainDb),
    reverse: reversed,
    fadeInSeconds: within(fadeInSeconds),
    fadeOutSeconds: within(fadeOutSeconds),
    crossfadeInSeconds: within(crossfadeIn),
    crossfadeOutSeconds: within(crossfadeOut),
    allowDeclickIn: !isShaped(fadeInSeconds, crossfadeIn) && !(before && isSeamlessAudioJoin(before, audible)),
    allowDeclickOut: !isShaped(fadeOutSeconds, crossfadeOut) && !(after && isSeamlessAudioJoin(audible, after)),
  };
}

/** Between two clips that follow each other; as long as was asked for, if their sources have so much. */
export function audioCrossfadeSeconds(left: PlacedAudioClip, right: PlacedAudioClip): number {
  const crossfade = left.timing.state.crossfadeToNext;
  if (crossfade?.nextClipId !== right.clip.clipId || left.clip.trackId !== right.clip.trackId) return 0;
  // By the clips' own windows: what is played of them is rounded up to whole frames, and would never quite touch.
  const end = left.timing.timelineStartSeconds + left.timing.windowDurationSeconds;
  if (!isNoTime(Math.abs(right.timing.timelineStartSeconds - end))) return 0;
  const half = Math.min(
    left.timing.handleAfterSeconds,
    right.timing.handleBeforeSeconds,
    left.timing.timelineDurationSeconds,
    right.timing.timelineDurationSeconds,
  );
  return Math.max(0, Math.min(crossfade.durationSeconds, 2 * half));
}

/** Whether the right clip goes on with the same recording, as after a split. */
export function isSeamlessAudioJoin(left: PlacedAudioClip, right: PlacedAudioClip): boolean {
  const [a, b] = [left.timing.state, right.timing.state];
  return (
    left.clip.trackId === right.clip.trackId &&
    left.asset.assetId === right.asset.assetId &&
    left.asset.contentHash === right.asset.contentHash &&
    a.reversed === b.reversed &&
    a.gainDb === b.gainDb &&
    isNoTime(a.fadeOutSeconds) &&
    isNoTime(b.fadeInSeconds) &&
    audioCrossfadeSeconds(left, right) === 0 &&
    areAudioWindowsContiguous(left.timing, right.timing)
  );
}

const isNoTime = (seconds: number): boolean => seconds <= AUDIO_CLIP_TIME_EPSILON_SECONDS;
