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

/** What the song has done since it was looked at last. */
interface SongStep {
  /** Under which it was played. */
  readonly loop: BeatSpan | null;
  /** Up to the loop's end, if it has begun anew. */
  readonly played: BeatSpan;
  /** What was played since then. */
  readonly playedAnew: BeatSpan | null;
  /** It was set elsewhere. */
  readonly hasJumped: boolean;
  /** It goes on with another loop, or without one. */
  readonly hasOtherLoop: boolean;
}

const JITTER_BEATS = 0.25;

/** To be asked often, and whenever the loop changes. */
export function createSongSteps({ startMs, startBeat }: TakeOrigin): (timeMs: number, beat: number) => SongStep {
  let last = { timeMs: startMs, beat: startBeat, loop: readLoop(), jumps: countJumps() };
  return (timeMs, beat) => {
    const { beat: from, loop } = last;
    const beats = (Math.max(0, timeMs - last.timeMs) * transportStore.getState().tempo) / 60_000;
    const next = { timeMs, beat, loop: readLoop(), jumps: countJumps() };
    const hasJumped = next.jumps !== last.jumps;
    last = next;
    const canLoop = loop !== null && from < loop.endBeats;
    const reached = from + beats;
    // Where it was when it jumped, only the clock can tell.
    const to = !hasJumped ? beat : canLoop && reached >= loop.endBeats ? foldIntoLoop(reached, loop) : reached;
    // A page that was kept waiting may have missed more than the jump.
    const isWhole = canLoop && beats >= loop.endBeats - loop.startBeats;
    const hasLooped = isWhole || (canLoop && reached >= loop.endBeats - JITTER_BEATS && to < from - JITTER_BEATS);
    return {
      loop,
      played: {
        startBeats: isWhole ? Math.min(from, loop.startBeats) : from,
        endBeats: hasLooped ? loop.endBeats : to,
      },
      playedAnew: hasLooped ? { startBeats: loop.startBeats, endBeats: to } : null,
      hasJumped,
      hasOtherLoop: !valuesEqual(next.loop, loop),
    };
  };
}

export function readLoop(): BeatSpan | null {
  const { isLooping, loopStart: startBeats, loopEnd: endBeats } = transportStore.getState();
  return isLooping ? { startBeats, endBeats } : null;
}

/** Without those that the loop makes by itself. */
const countJumps = (): number => getSharedMultiTrackPlayer()?.transport.jumps ?? 0;
