import type { BeatSpan } from "@corvane/page/project/read";
import { readEngineBeats } from "@corvane/playback/bridge";
import { transportStore } from "@corvane/playback/host";
import { valuesEqual } from "@corvane/project-ops";
import { createSongTrail, readLoop, type TakeOrigin } from "../takes/songTrail.ts";

/** The way of the song that a recorded sound can be laid along. What was recorded later stays in its file. */
export interface TakeLine {
  /** The song ran over it again and again. */
  readonly loop: BeatSpan | null;
  /** So long after the take's start, the pass began from which the song went on without the loop. */
  readonly lastPassSeconds?: number;
  /** So long after the take's start, the song went on elsewhere. */
  readonly endSeconds: number | null;
  /** At which the take began: another one may be set before its sound is in the project. */
  readonly tempo: number;
  /** The last one that was set during the take, and where the song was then. */
  readonly laterTempo?: { readonly tempo: number; readonly seconds: number; readonly beat: number };
  /** The input is open, and the song hasn't begun yet. */
  readonly isWaiting?: boolean;
}

/** To be asked often, and whenever the loop changes. */
export function createTakeLine(origin: TakeOrigin): (timeMs: number) => TakeLine {
  const trail = createSongTrail(origin, () => readEngineBeats(origin.startBeat));
  const readTempo = () => transportStore.getState().tempo;
  let line: TakeLine = { loop: readLoop(), endSeconds: null, tempo: readTempo() };
  let hasLooped = false;
  return (timeMs) => {
    trail.look(timeMs);
    const steps = trail.followTo(timeMs);
    if (line.endSeconds !== null) return line;
    const hasJumped = steps.some((step) => step.hasJumped);
    const hasOtherLoop = steps.some((step) => step.hasOtherLoop);
    hasLooped ||= steps.some(({ playedAnew }) => playedAnew !== null);
    const seconds = (timeMs - origin.startMs) / 1000;
    const tempo = readTempo();
    const isRetimed = tempo !== (line.laterTempo ?? line).tempo;
    const loop = readLoop();
    const isSteady = hasLooped && hasOtherLoop && !hasJumped && !isRetimed && !line.laterTempo;
    if (isSteady && line.loop && valuesEqual(loop, line.loop) && trail.beatAt(timeMs) < line.loop.endBeats) {
      // It was off for a moment. Behind its end, the song would go back to its start.
      line = { ...line, lastPassSeconds: undefined };
    } else if (isSteady && line.loop && !loop && line.lastPassSeconds === undefined) {
      const passedBeats = trail.beatAt(timeMs) - line.loop.startBeats;
      line = { ...line, lastPassSeconds: seconds - (passedBeats * 60) / tempo };
    } else if (hasJumped || (hasLooped && (hasOtherLoop || isRetimed || line.laterTempo))) {
      line = { ...line, loop: hasLooped ? line.loop : null, endSeconds: seconds };
    } else if (isRetimed) {
      // Where a first pass at two tempos ends, no length of the loop tells: all of it is kept.
      line = { ...line, loop: null, laterTempo: { tempo, seconds, beat: trail.beatAt(timeMs) } };
    } else if (hasOtherLoop && !line.laterTempo) {
      line = { ...line, loop };
    }
    return line;
  };
}
