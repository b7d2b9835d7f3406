// A clip is a window onto its content: cutting it changes what is seen of the notes or the source, never these.
import {
  AUDIO_CLIP_BEAT_EPSILON,
  type AudioClipStateV1,
  cloneAudioStateWithoutCrossfade,
  MIN_AUDIO_CLIP_LENGTH_BEATS,
} from "./audioClipState.ts";
import { audioBeatsToSeconds, type ProjectTempo, secondsToAudioBeats } from "./audioTime.ts";
import type { ClipRecord } from "./records.ts";

export interface ClipWindow extends Pick<ClipRecord, "startBeat" | "lengthBeats" | "contentOffsetBeats"> {
  /** Null for a MIDI clip. */
  readonly audioState: AudioClipStateV1 | null;
}

export type WindowedClip = Omit<ClipWindow, "audioState"> & Pick<ClipRecord, "audioState">;

/** On the timeline, within the clip. */
export interface KeepRange {
  readonly startBeats: number;
  readonly endBeats: number;
}

export type SplitRejection = "outside-window" | "outside-source" | "piece-too-short";

type WindowSplit =
  | { readonly ok: true; readonly left: ClipWindow; readonly right: ClipWindow }
  | { readonly ok: false; readonly rejection: SplitRejection };

export function splitWindow(
  clip: WindowedClip,
  splitBeat: number,
  tempo: ProjectTempo,
  { minimumPieceBeats }: { readonly minimumPieceBeats: number },
): WindowSplit {
  const { startBeat, lengthBeats, audioState } = clip;
  const endBeat = startBeat + lengthBeats;
  if (!(startBeat < splitBeat && splitBeat < endBeat)) return { ok: false, rejection: "outside-window" };

  const leftBeats = splitBeat - startBeat;
  const leftSeconds = audioBeatsToSeconds(leftBeats, tempo);
  if (audioState && (leftSeconds <= 0 || leftSeconds >= audioState.sourceDurationSeconds)) {
    return { ok: false, rejection: "outside-source" };
  }
  if (Math.min(leftBeats, lengthBeats - leftBeats) < minimumPieceBeats) {
    return { ok: false, rejection: "piece-too-short" };
  }
  return {
    ok: true,
    left: sliceWindow(clip, { startBeats: startBeat, endBeats: splitBeat }, tempo),
    right: sliceWindow(clip, { startBeats: splitBeat, endBeats: endBeat }, tempo),
  };
}

export function sliceWindow(clip: WindowedClip, { startBeats, endBeats }: KeepRange, tempo: ProjectTempo): ClipWindow {
  const clipEnd = clip.startBeat + clip.lengthBeats;
  const keepsEnd = endBeats >= clipEnd;
  const removedBeats = startBeats - clip.startBeat;
  const keptBeats = endBeats - startBeats;
  if (!clip.audioState) {
    const lengthBeats = shrinkUntil(
      keepsEnd ? clip.lengthBeats - removedBeats : keptBeats,
      (length) => startBeats + length <= endBeats,
    );
    const contentOffsetBeats = clip.contentOffsetBeats + removedBeats;
    return { startBeat: startBeats, lengthBeats, contentOffsetBeats, audioState: null };
  }

  const state = clip.audioState;
  const removedBefore = audioBeatsToSeconds(removedBeats, tempo);
  const kept = audioBeatsToSeconds(keptBeats, tempo);
  const duration = shrinkUntil(
    keepsEnd ? state.sourceDurationSeconds - removedBefore : kept,
    (seconds) => startBeats + secondsToAudioBeats(seconds, tempo) <= endBeats,
    kept,
  );
  const removedAfter = Math.max(0, state.sourceDurationSeconds - removedBefore - duration);

  // An edge that only gave way to rounding is still the clip's own, with its fade.
  const hasOwnStart = removedBeats <= AUDIO_CLIP_BEAT_EPSILON;
  const hasOwnEnd = clipEnd - endBeats <= AUDIO_CLIP_BEAT_EPSILON;
  return {
    startBeat: startBeats,
    lengthBeats: secondsToAudioBeats(duration, tempo),
    contentOffsetBeats: 0,
    audioState: {
      ...(hasOwnEnd ? state : cloneAudioStateWithoutCrossfade(state)!),
      // A reversed clip begins with the end of its source.
      sourceStartSeconds: state.sourceStartSeconds + (state.reversed ? removedAfter : removedBefore),
      sourceDurationSeconds: duration,
      fadeInSeconds: hasOwnStart ? Math.min(state.fadeInSeconds, duration) : 0,
      fadeOutSeconds: hasOwnEnd ? Math.min(state.fadeOutSeconds, duration) : 0,
    },
  };
}

export function rangeOf({ startBeat, lengthBeats }: Pick<ClipRecord, "startBeat" | "lengthBeats">): KeepRange {
  return { startBeats: startBeat, endBeats: startBeat + lengthBeats };
}

/** What is left of a range without the others, in the order of the timeline. Some may be empty. */
export function freeRanges({ startBeats, endBeats }: KeepRange, others: readonly KeepRange[]): KeepRange[] {
  const ranges: KeepRange[] = [];
  let freeFrom = startBeats;
  for (const other of others.toSorted((a, b) => a.startBeats - b.startBeats)) {
    ranges.push({ startBeats: freeFrom, endBeats: Math.min(other.startBeats, endBeats) });
    freeFrom = Math.max(freeFrom, other.endBeats);
  }
  return [...ranges, { startBeats: freeFrom, endBeats }];
}

/** Where a sound plays that gives way to those that begin meanwhile: from its start, and behind each of them. */
export function rangesBesideLater(range: KeepRange, later: readonly KeepRange[]): [KeepRange, ...KeepRange[]] {
  const [first = range, ...behind] = freeRanges(range, later);
  return [first, ...behind.filter(({ startBeats, endBeats }) => endBeats - startBeats >= MIN_AUDIO_CLIP_LENGTH_BEATS)];
}

export const ULP_SHRINK_STEPS_BEFORE_RESEED = 1024;

/**
 * Clips may not overlap by the smallest fraction, but a sum can come out that much too large: takes the value down to
 * the first that fits. One that is far off would take forever at this pace, so it goes on from `reseed` after a while.
 */
export function shrinkUntil(value: number, fits: (candidate: number) => boolean, reseed = value): number {
  let candidate = value;
  for (let step = 0; candidate > 0 && !fits(candidate); step++) {
    if (step === ULP_SHRINK_STEPS_BEFORE_RESEED) candidate = Math.min(candidate, reseed);
    else candidate -= Math.max(Number.MIN_VALUE, candidate * Number.EPSILON);
  }
  return candidate;
}
