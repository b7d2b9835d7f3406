// Finds the place on the timeline at which a recorded sound was played.
import type { InputCaptureStopPayload } from "@corvane/agent";
import { SHORTEST_TAKE_SECONDS } from "../takes/songTrail.ts";
import type { TakeLine } from "./takeLine.ts";

type Timing = Pick<
  InputCaptureStopPayload,
  "placementBeat" | "placementTempoBpm" | "placementOffsetSeconds" | "leadingTrimSeconds" | "timingAvailable"
>;

interface RecordedClipPlacement {
  readonly startBeat: number;
  readonly sourceOffsetSeconds: number;
}

const PASS_TOLERANCE = 1e-3;
/** Who has heard the last note stops: the loop's end needn't come. Who stops sooner has given up. */
const FINISHED_SHARE = 0.75;
/** Who stops no later than this after the loop's end has played nothing more. */
const LATE_STOP_SECONDS = 2;

/** Where the first captured sample belongs. What lies before the timeline's start is left out. */
export function resolveRecordedClipPlacement({
  startBeat,
  tempo,
  capture,
}: {
  readonly startBeat: number;
  readonly tempo: number;
  readonly capture: Partial<Timing>;
}): RecordedClipPlacement {
  const { placementBeat, placementOffsetSeconds, leadingTrimSeconds, timingAvailable } = capture;
  const toSeconds = (beats: number) => (beats * 60) / tempo;
  if (timingAvailable && isNumber(placementBeat)) {
    if (placementBeat >= 0) return { startBeat: placementBeat, sourceOffsetSeconds: 0 };
    // A host that measures no trim leaves it at 0.
    const trim =
      isNumber(leadingTrimSeconds) && leadingTrimSeconds > 0 ? leadingTrimSeconds : toSeconds(-placementBeat);
    return { startBeat: 0, sourceOffsetSeconds: trim };
  }
  const offset = isNumber(placementOffsetSeconds) ? placementOffsetSeconds : 0;
  const beat = startBeat + (offset * tempo) / 60;
  return beat >= 0
    ? { startBeat: beat, sourceOffsetSeconds: 0 }
    : { startBeat: 0, sourceOffsetSeconds: toSeconds(-beat) };
}

export interface AudioTakePlacement extends RecordedClipPlacement {
  readonly sourceDurationSeconds: number;
  /** Next to nothing was played at the take's place. The clip has all sound that there is, and may replace nothing. */
  readonly isStray?: boolean;
  /** The take went over a loop: so much earlier in its sound lies the pass before the one that the clip plays. */
  readonly earlierPassSeconds?: number;
  /** A pass that was begun after the one that the clip plays. Its sound lies behind the clip's end. */
  readonly hasLaterPass?: boolean;
}

/**
 * The take's clip begins where the take did: what was captured during the count-in stays in the file before it. It ends
 * where the song went on elsewhere. Over a loop it is the last pass that was played to its end, or nearly so. Without one,
 * it is the longer one of the first pass, from where it began, and the second.
 */
export function placeAudioTake({
  loop,
  lastPassSeconds,
  endSeconds,
  durationSeconds,
  ...take
}: Parameters<typeof resolveRecordedClipPlacement>[0] &
  TakeLine & { readonly durationSeconds: number }): AudioTakePlacement {
  const toSeconds = (beats: number, tempo = take.tempo) => (beats * 60) / tempo;
  const captured = resolveRecordedClipPlacement(take);
  const countedIn = Math.max(0, take.startBeat - captured.startBeat);
  const startBeat = captured.startBeat + countedIn;
  const offset = captured.sourceOffsetSeconds + toSeconds(countedIn, take.capture.placementTempoBpm);
  const lateSeconds = toSeconds(startBeat - take.startBeat);
  const lineSeconds = (endSeconds ?? Number.POSITIVE_INFINITY) - lateSeconds;
  // Sound that lies after the line's end came from another one: better all of it than nothing.
  const playedSeconds = Math.min(durationSeconds - offset, lineSeconds > 0 ? lineSeconds : Number.POSITIVE_INFINITY);
  const hasNeverBegun = take.isWaiting && !take.capture.timingAvailable;
  // It ended at once, or broke off while the bar was counted or the song was still being made ready.
  if (hasNeverBegun || playedSeconds < SHORTEST_TAKE_SECONDS) {
    return { startBeat, sourceOffsetSeconds: 0, sourceDurationSeconds: durationSeconds, isStray: true };
  }
  const firstPass = loop ? toSeconds(loop.endBeats - startBeat) : Number.POSITIVE_INFINITY;
  const isLooped = loop && firstPass > 0 && playedSeconds > firstPass;
  if (!isLooped) return { startBeat, sourceOffsetSeconds: offset, sourceDurationSeconds: playedSeconds };

  const pass = toSeconds(loop.endBeats - loop.startBeats);
  const wholePasses =
    lastPassSeconds === undefined
      ? Math.floor((playedSeconds - firstPass) / pass + PASS_TOLERANCE)
      : Math.round((lastPassSeconds - lateSeconds - firstPass) / pass);
  const lastPass = playedSeconds - firstPass - wholePasses * pass;
  const isLastMeant = lastPass > Math.min(wholePasses > 0 ? pass : firstPass, FINISHED_SHARE * pass);
  const index = isLastMeant ? wholePasses : wholePasses - 1;
  const later = !isLastMeant && lastPass > LATE_STOP_SECONDS && { hasLaterPass: true };
  if (index < 0) return { startBeat, sourceOffsetSeconds: offset, sourceDurationSeconds: firstPass, ...later };
  const sourceOffsetSeconds = offset + firstPass + index * pass;
  const sourceDurationSeconds = isLastMeant ? lastPass : pass;
  const hasEarlier = sourceOffsetSeconds > (1 - PASS_TOLERANCE) * pass;
  return {
    startBeat: loop.startBeats,
    sourceOffsetSeconds,
    sourceDurationSeconds,
    ...(hasEarlier && { earlierPassSeconds: pass }),
    ...later,
  };
}

/** The beat up to which the clip's sound was played, whatever tempo was set since. */
export function findPlayedEnd(
  { startBeat, sourceDurationSeconds }: AudioTakePlacement,
  { tempo, laterTempo, ...take }: Pick<TakeLine, "tempo" | "laterTempo"> & { readonly startBeat: number },
): number {
  const endSeconds = ((startBeat - take.startBeat) * 60) / tempo + sourceDurationSeconds;
  // A sound that broke off may have ended before.
  if (!laterTempo || endSeconds < laterTempo.seconds) return startBeat + (sourceDurationSeconds * tempo) / 60;
  return laterTempo.beat + ((endSeconds - laterTempo.seconds) * laterTempo.tempo) / 60;
}

export function isCaptureDurationConsistent(
  durationSeconds: number,
  transportStartSeconds: number,
  transportEndSeconds: number,
  toleranceMs = 1,
): boolean {
  const span = transportEndSeconds - transportStartSeconds;
  return Math.abs(durationSeconds - (Number.isFinite(span) ? Math.max(0, span) : 0)) * 1000 <= toleranceMs;
}

const isNumber = (value: unknown): value is number => typeof value === "number" && Number.isFinite(value);
