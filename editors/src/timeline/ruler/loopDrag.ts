import { roundToGrid } from "../grid/gridSnapping.ts";
import { MIN_LOOP_LENGTH_BEATS } from "../grid/measures.ts";

/** In beats. */
export interface LoopSpan {
  readonly start: number;
  readonly end: number;
}

export type LoopDragPart = "move" | "start" | "end";

/** What was taken hold of, and where. */
interface LoopDragStart {
  readonly part: LoopDragPart;
  readonly grabbedBeat: number;
  readonly initial: LoopSpan;
}

/** Where the loop goes while the pointer is at a beat. `shown` is where it is now. */
export function dragLoop(
  { part, grabbedBeat, initial }: LoopDragStart,
  pointerBeat: number,
  shown: LoopSpan,
  quantization: number,
): LoopSpan {
  const beat = roundToGrid(pointerBeat, quantization);
  if (part === "start") return normalized(Math.min(beat, shown.end - MIN_LOOP_LENGTH_BEATS), shown.end);
  if (part === "end") return normalized(shown.start, Math.max(beat, shown.start + MIN_LOOP_LENGTH_BEATS));
  const start = beat - (roundToGrid(grabbedBeat, quantization) - initial.start);
  return normalized(start, start + initial.end - initial.start);
}

/** At the song's beginning the loop is pushed together. */
function normalized(start: number, end: number): LoopSpan {
  const kept = Math.max(0, start);
  return { start: kept, end: Math.max(end, kept + MIN_LOOP_LENGTH_BEATS) };
}
