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
  /** The last one that was set during the take, and where the song was then. */
  readonly laterTempo?: { readonly tempo: number; readonly seconds: number; readonly beat: number };
}

/** To be asked often, and whenever the loop changes. */
export function createTakeLine(origin: TakeOrigin): (timeMs: number) => TakeLine {
  const takeStep = createSongSteps(origin);
  const readTempo = () => transportStore.getState().tempo;
  let line: TakeLine = { loop: readLoop(), endSeconds: null, tempo: readTempo() };
  let hasLooped = false;
  return (timeMs) => {
    const beat = readPlayheadBeats(origin.startBeat);
    const { playedAnew, hasJumped, hasOtherLoop } = takeStep(timeMs, beat);
    if (line.endSeconds !== null) return line;
    hasLooped ||= playedAnew !== null;
    const seconds = (timeMs - origin.startMs) / 1000;
    const tempo = readTempo();
    const isRetimed = tempo !== (line.laterTempo ?? line).tempo;
    if (hasJumped || (hasLooped && (hasOtherLoop || isRetimed || line.laterTempo))) {
      line = { ...line, loop: hasLooped ? line.loop : null, endSeconds: seconds };
    } else if (isRetimed) {
      // Where a first pass at two tempos ends, no length of the loop tells: all of it is kept.
      line = { ...line, loop: null, laterTempo: { tempo, seconds, beat } };
    } else if (hasOtherLoop && !line.laterTempo) {
      line = { ...line, loop: readLoop() };
    }
    return line;
  };
}
