import type { BeatSpan } from "@corvane/page/project/read";
import { readPlayheadBeats, transportStore } from "@corvane/playback/host";
import { createSongSteps, readLoop, type TakeOrigin } from "../takes/songSteps.ts";

/** The way of the song that a recorded sound can be laid along. What was recorded later stays in its file. */
export interface TakeLine {
  /** The song ran over it again and again. */
  readonly loop: BeatSpan | null;
  /** So long after the take's start, the song went on elsewhere. */
  readonly endSeconds: number | null;
  /** At which the take began: another one may be set before its sound is in the project. */
  readonly tempo: number;
}

/** To be asked often, and whenever the loop changes. */
export function createTakeLine(origin: TakeOrigin): (timeMs: number) => TakeLine {
  const takeStep = createSongSteps(origin);
  const readTempo = () => transportStore.getState().tempo;
  let line: TakeLine = { loop: readLoop(), endSeconds: null, tempo: readTempo() };
  let hasLooped = false;
  let hasOtherTempo = false;
  return (timeMs) => {
    const { playedAnew, hasJumped, hasOtherLoop } = takeStep(timeMs, readPlayheadBeats(origin.startBeat));
    if (line.endSeconds !== null) return line;
    hasLooped ||= playedAnew !== null;
    hasOtherTempo ||= readTempo() !== line.tempo;
    if (hasJumped || (hasLooped && (hasOtherLoop || hasOtherTempo))) {
      line = { ...line, loop: hasLooped ? line.loop : null, endSeconds: (timeMs - origin.startMs) / 1000 };
    } else if (hasOtherTempo) {
      // Where a first pass at two tempos ends, no length of the loop tells: all of it is kept.
      line = { ...line, loop: null };
    } else if (hasOtherLoop) {
      line = { ...line, loop: readLoop() };
    }
    return line;
  };
}
