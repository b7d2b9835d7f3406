import { clickIn, peakOf } from "../../dsp/testing/levels.ts";

import { RATE, type Sound } from "./playing.ts";

export { levelAt } from "../../effects/testing/sound.ts";

/** The loudest moment between two times, as a part of full scale. */
export function peakBetween({ left, right }: Sound, from: number, to: number): number {
  return Math.max(peakOf(left, from * RATE, to * RATE), peakOf(right, from * RATE, to * RATE));
}

/** Of a sound that has nothing above 5 kHz: the loudest that is there nevertheless, in dBFS. */
export function loudestClick({ left, right }: Sound): number {
  return Math.max(clickIn(left, 0, left.length), clickIn(right, 0, right.length));
}

/** The first frame that can be heard. */
export function onsetOf(sound: Float32Array, threshold = 1e-4): number {
  return sound.findIndex((sample) => Math.abs(sample) > threshold);
}

/** The first frame at which two sounds aren't the same to the bit; -1 when there is none. */
export function firstDifference(one: Sound, other: Sound): number {
  const frames = Math.max(one.left.length, other.left.length);
  for (let frame = 0; frame < frames; frame++) {
    if (one.left[frame] !== other.left[frame] || one.right[frame] !== other.right[frame]) return frame;
  }
  return -1;
}

export function part({ left, right }: Sound, from: number, frames: number): Sound {
  return { left: left.subarray(from, from + frames), right: right.subarray(from, from + frames) };
}

export function joined(...parts: readonly Sound[]): Sound {
  const join = (side: keyof Sound) => Float32Array.from(parts.flatMap((part) => Array.from(part[side])));
  return { left: join("left"), right: join("right") };
}
