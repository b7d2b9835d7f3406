import { BLOCK_FRAMES } from "../engine/parts.ts";
import { addTaps, TAPS_AT_ONCE } from "./addTaps.ts";

/** After how many frames a peak is known: finding it takes the sound on both sides. */
export const TRUE_PEAK_DELAY_FRAMES = 8;

/** A sound stays below this many times its highest sample. */
const MAX_OVERSHOOT = 2.2;

const TAPS = 2 * TRUE_PEAK_DELAY_FRAMES;
const INTERPOLATIONS = [0.25, 0.5, 0.75].map(interpolation);

const between = new Float64Array(BLOCK_FRAMES);

/** Finds true peaks: how high the sound rises between its samples. */
export class TruePeaks {
  readonly #left = new Float64Array(TAPS - 1 + BLOCK_FRAMES);
  readonly #right = new Float64Array(TAPS - 1 + BLOCK_FRAMES);
  #peakBefore = 0;

  /**
   * Raises each level to the peak between the two frames that came in `TRUE_PEAK_DELAY_FRAMES` before. While that
   * can't reach `relevant`, it saves itself the work.
   */
  raise(levels: Float64Array, left: Float32Array, right: Float32Array, from: number, to: number, relevant: number) {
    const frames = to - from;
    let peak = 0;
    for (let frame = 0; frame < frames; frame++) {
      this.#left[TAPS - 1 + frame] = left[from + frame]!;
      this.#right[TAPS - 1 + frame] = right[from + frame]!;
      if (levels[frame]! > peak) peak = levels[frame]!;
    }
    if (Math.max(peak, this.#peakBefore) * MAX_OVERSHOOT > relevant) {
      for (const taps of INTERPOLATIONS) {
        raiseBy(taps, this.#left, levels, frames);
        raiseBy(taps, this.#right, levels, frames);
      }
    }
    this.#peakBefore = frames < TAPS ? Math.max(peak, this.#peakBefore) : peak;
    this.#left.copyWithin(0, frames, frames + TAPS - 1);
    this.#right.copyWithin(0, frames, frames + TAPS - 1);
  }

  clear(): void {
    this.#left.fill(0);
    this.#right.fill(0);
    this.#peakBefore = 0;
  }
}

function raiseBy(taps: Float64Array, sound: Float64Array, levels: Float64Array, frames: number) {
  between.fill(0, 0, frames);
  for (let tap = 0; tap < TAPS; tap += TAPS_AT_ONCE) addTaps(taps, tap, sound, 1, between, 0, 1, frames);
  for (let frame = 0; frame < frames; frame++) {
    const level = Math.abs(between[frame]!);
    if (level > levels[frame]!) levels[frame] = level;
  }
}

/** A windowed sinc that gives the sound at a part of the way from one sample to the next. */
function interpolation(part: number): Float64Array {
  const taps = Float64Array.from({ length: TAPS }, (_, tap) => {
    const distance = tap - (TRUE_PEAK_DELAY_FRAMES - 1) - part;
    const sinc = Math.sin(Math.PI * distance) / (Math.PI * distance);
    return sinc * Math.cos((Math.PI * distance) / (TAPS + 1)) ** 1.5;
  });
  const sum = taps.reduce((total, tap) => total + tap, 0);
  return taps.map((tap) => tap / sum);
}
