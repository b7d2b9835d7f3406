import { BLOCK_FRAMES } from "../engine/parts.ts";

/** Which of the frames count that a meter is given. */
export interface MeasuredRange {
  startFrame: number;
  endFrame: number;
}

/** Takes a tap's sound from the start of its rendering on; it is read once, at the end. */
export interface Meter<Reading> {
  write(left: Float32Array, right: Float32Array, from: number, to: number): void;
  read(): Reading;
}

type Listen = (left: Float32Array, right: Float32Array, from: number, to: number) => void;

/** Measures one thing. It gets no more than `BLOCK_FRAMES` at a time. */
export interface Listener {
  /** The last moment before the range, which is still in the ear when that begins. */
  prepare?: Listen;
  measure: Listen;
  /** What sounds after the range. */
  follow?: Listen;
}

/** Longer than any filter or window remembers. */
const PREPARATION_SECONDS = 0.1;

export const WHOLE_SOUND: MeasuredRange = { startFrame: 0, endFrame: Number.POSITIVE_INFINITY };

const SILENCE = new Float32Array(BLOCK_FRAMES);

export function createMeter<Reading>(
  sampleRate: number,
  { startFrame, endFrame }: MeasuredRange,
  listeners: readonly Listener[],
  read: () => Reading,
): Meter<Reading> {
  const preparationStart = Math.max(0, startFrame - Math.round(PREPARATION_SECONDS * sampleRate));
  let position = 0;

  /** Who is to hear the next frames, and how many there are until that changes. */
  function part(): ["prepare" | "measure" | "follow" | undefined, number] {
    if (position < preparationStart) return [undefined, preparationStart - position];
    if (position < startFrame) return ["prepare", startFrame - position];
    if (position < endFrame) return ["measure", endFrame - position];
    return ["follow", Number.POSITIVE_INFINITY];
  }

  return {
    write(left, right, from, to) {
      for (let start = from; start < to; ) {
        const [method, framesLeft] = part();
        const end = Math.min(to, start + BLOCK_FRAMES, start + framesLeft);
        if (method) {
          // A sample that is no number would spoil all that follows.
          const isSound = areNumbers(left, start, end) && areNumbers(right, start, end);
          for (const listener of listeners) {
            if (isSound) listener[method]?.(left, right, start, end);
            else listener[method]?.(SILENCE, SILENCE, 0, end - start);
          }
        }
        position += end - start;
        start = end;
      }
    },
    read,
  };
}

function areNumbers(samples: Float32Array, from: number, to: number): boolean {
  let sum = 0;
  for (let frame = from; frame < to; frame++) sum += samples[frame];
  return Number.isFinite(sum);
}
