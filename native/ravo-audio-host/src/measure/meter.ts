import { BLOCK_FRAMES } from "../engine/parts.ts";

/** The frames that count, of all that a meter is given. */
export interface MeasuredRange {
  startFrame: number;
  endFrame: number;
  /** Whether what sounds after the range belongs to it. Otherwise the music may simply go on. */
  hasTail?: boolean;
}

/** Gets the sound at a tap from the start of rendering on. It is read once, at the end. */
export interface Meter<Reading> {
  write(left: Float32Array, right: Float32Array, from: number, to: number): void;
  read(): Reading;
}

type Listen = (left: Float32Array, right: Float32Array, from: number, to: number) => void;

/** Measures one property of the sound. It gets at most `BLOCK_FRAMES` at a time. */
export interface Listener {
  /** Gets the last moment before the range, so that filters and windows are filled when the range begins. */
  prepare?: Listen;
  measure: Listen;
  /** Gets what sounds after the range. */
  follow?: Listen;
}

/** Longer than the memory of any filter or window. */
const PREPARATION_SECONDS = 0.1;

export const WHOLE_SOUND: MeasuredRange = { startFrame: 0, endFrame: Number.POSITIVE_INFINITY };

const SILENCE = new Float32Array(BLOCK_FRAMES);

export function createMeter<Reading>(
  sampleRate: number,
  { startFrame, endFrame, hasTail = true }: MeasuredRange,
  listeners: readonly Listener[],
  read: () => Reading,
): Meter<Reading> {
  const preparationStart = Math.max(0, startFrame - Math.round(PREPARATION_SECONDS * sampleRate));
  let position = 0;

  /** Which method of the listeners gets the next frames, and for how many frames that stays so. */
  function part(): ["prepare" | "measure" | "follow" | undefined, number] {
    if (position < preparationStart) return [undefined, preparationStart - position];
    if (position < startFrame) return ["prepare", startFrame - position];
    if (position < endFrame) return ["measure", endFrame - position];
    return [hasTail ? "follow" : undefined, Number.POSITIVE_INFINITY];
  }

  return {
    write(left, right, from, to) {
      for (let start = from; start < to; ) {
        const [method, framesLeft] = part();
        const end = Math.min(to, start + BLOCK_FRAMES, start + framesLeft);
        if (method) {
          // A single sample that isn't a number would spoil everything measured after it.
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
