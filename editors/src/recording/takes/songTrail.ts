// Follows the song under a take: what is kept of it depends on where the song was, and on the loop that it had by then.
import type { BeatSpan } from "@corvane/page/project/read";
import { getSharedMultiTrackPlayer } from "@corvane/playback/bridge";
import { transportStore } from "@corvane/playback/host";
import { valuesEqual } from "@corvane/project-ops";
import { foldIntoLoop } from "./midiInputRecorder.ts";

/** Where a take began: a moment of the page's clock, and the beat that was played then. */
export interface TakeOrigin {
  readonly startMs: number;
  readonly startBeat: number;
}

/** Nobody plays anything and stops in less time. Such a take replaces nothing. */
export const SHORTEST_TAKE_SECONDS = 0.25;

/** What the song has done from one moment to another. */
interface SongStep {
  /** Under which it was played. */
  readonly loop: BeatSpan | null;
  /** Up to the loop's end, if it has begun anew. */
  readonly played: BeatSpan;
  /** What was played since then. */
  readonly playedAnew: BeatSpan | null;
  /** When the loop began anew, else when the step began. */
  readonly sinceMs: number;
  readonly endMs: number;
  /** It was set elsewhere. */
  readonly hasJumped: boolean;
  /** It goes on with another loop, or without one. */
  readonly hasOtherLoop: boolean;
}

interface Sighting {
  readonly timeMs: number;
  readonly beat: number;
  readonly tempo: number;
  readonly loop: BeatSpan | null;
  readonly jumps: number;
  /** By the engine, and not only by the clock: a song may begin late. */
  readonly isTold: boolean;
}

const JITTER_BEATS = 0.25;
const MOST_CORRECTED_BEATS = 1;
/** What is played is heard, and told to the page, at most so much later. */
const KEPT_MS = 10_000;

/** Remembers where the song was. Who plays follows what is heard, and by then the song may be in its next pass. */
export function createSongTrail({ startMs, startBeat }: TakeOrigin, readBeat: () => number) {
  const see = (timeMs: number, beat: number): Sighting => ({
    timeMs,
    beat,
    tempo: transportStore.getState().tempo,
    loop: readLoop(),
    jumps: countJumps(),
    isTold: getSharedMultiTrackPlayer()?.transport.getEngineTimeBeats() !== null,
  });
  let followed = see(startMs, startBeat);
  let sightings = [followed];

  /** To be called often, and whenever the loop changes. */
  function look(timeMs = performance.now()): void {
    const last = sightings.at(-1)!;
    const seen = see(timeMs, readBeat());
    sightings = sightings.filter((_, index) => (sightings[index + 1]?.timeMs ?? timeMs) > timeMs - KEPT_MS);
    sightings.push(isBackOverLoopStart(last, seen) ? { ...seen, beat: last.beat } : afterThat(last, seen));
  }

  function sightingAt(timeMs: number): Sighting {
    const index = sightings.findLastIndex((sighting) => sighting.timeMs <= timeMs);
    const from = sightings[Math.max(0, index)]!;
    const next = sightings[index + 1];
    if (index < 0 || !next || from.timeMs === timeMs) return from;
    const { hasJumped, playedAnew } = stepBetween(from, next);
    const share = (timeMs - from.timeMs) / (next.timeMs - from.timeMs);
    const beat = hasJumped || playedAnew ? goOn(from, timeMs) : from.beat + share * (next.beat - from.beat);
    return { ...from, timeMs, beat };
  }

  return {
    look,
    beatAt(timeMs: number): number {
      if (timeMs > sightings.at(-1)!.timeMs) look();
      return sightingAt(timeMs).beat;
    },
    /** From where this was asked last. */
    followTo(timeMs: number): readonly SongStep[] {
      if (timeMs <= followed.timeMs) return [];
      const passed = sightings.filter((sighting) => sighting.timeMs > followed.timeMs && sighting.timeMs < timeMs);
      const way = [followed, ...passed, sightingAt(timeMs)];
      followed = way.at(-1)!;
      return way.slice(1).map((next, index) => stepBetween(way[index]!, next));
    },
  };
}

function stepBetween(from: Sighting, next: Sighting): SongStep {
  const { beat, loop } = from;
  const beats = beatsUntil(from, next.timeMs);
  const hasJumped = next.jumps !== from.jumps;
  const canLoop = loop !== null && beat < loop.endBeats;
  const reached = beat + beats;
  // Where it was when it jumped, only the clock can tell.
  const to = hasJumped ? goOn(from, next.timeMs) : next.beat;
  // A page that was kept waiting may have missed more than the jump.
  const isWhole = canLoop && beats >= loop.endBeats - loop.startBeats;
  const hasLooped = isWhole || (canLoop && reached >= loop.endBeats - JITTER_BEATS && to < beat - JITTER_BEATS);
  const firstPassMs = hasLooped ? ((loop!.endBeats - beat) * 60_000) / from.tempo : 0;
  return {
    loop,
    played: {
      startBeats: isWhole ? Math.min(beat, loop.startBeats) : beat,
      endBeats: hasLooped ? loop!.endBeats : to,
    },
    playedAnew: hasLooped ? { startBeats: loop!.startBeats, endBeats: to } : null,
    sinceMs: Math.min(next.timeMs, from.timeMs + firstPassMs),
    endMs: next.timeMs,
    hasJumped,
    hasOtherLoop: !valuesEqual(next.loop, loop),
  };
}

const beatsUntil = ({ timeMs, tempo }: Sighting, laterMs: number): number =>
  (Math.max(0, laterMs - timeMs) * tempo) / 60_000;

/** As if nothing had been done to it since. */
function goOn(from: Sighting, timeMs: number): number {
  const { beat, loop } = from;
  const reached = beat + beatsUntil(from, timeMs);
  return loop && beat < loop.endBeats && reached >= loop.endBeats ? foldIntoLoop(reached, loop) : reached;
}

/** The playhead is put right by the engine now and then. Just behind the loop's start, that can look like a whole pass. */
const isBackOverLoopStart = (last: Sighting, { timeMs, beat, jumps }: Sighting): boolean =>
  last.loop !== null &&
  jumps === last.jumps &&
  last.beat < last.loop.startBeats + JITTER_BEATS &&
  beat >= last.loop.endBeats - JITTER_BEATS &&
  beat - last.beat > beatsUntil(last, timeMs) + JITTER_BEATS;

/**
 * A playhead that ran ahead of the engine is put back, by much on a busy machine. The trail waits for it at half the tempo or
 * less: what is played later comes later, and a song that begins late isn't taken to be at its loop's end already.
 */
function afterThat(last: Sighting, seen: Sighting): Sighting {
  const { hasJumped, playedAnew } = stepBetween(last, seen);
  const ahead = Math.max(0, last.beat - seen.beat);
  const wasSetBack = last.isTold && ahead > MOST_CORRECTED_BEATS;
  const next = last.beat + Math.min(1, beatsUntil(last, seen.timeMs) / 2) / (1 + 2 * ahead);
  if (hasJumped || playedAnew || wasSetBack || seen.beat >= next) return seen;
  const { loop } = last;
  const wouldLeaveLoop = loop !== null && last.beat < loop.endBeats && next >= loop.endBeats;
  return { ...seen, beat: wouldLeaveLoop ? last.beat : next, isTold: false };
}

export function readLoop(): BeatSpan | null {
  const { isLooping, loopStart: startBeats, loopEnd: endBeats } = transportStore.getState();
  return isLooping ? { startBeats, endBeats } : null;
}

/** Without those that the loop makes by itself. */
const countJumps = (): number => getSharedMultiTrackPlayer()?.transport.jumps ?? 0;
