import { TruePeaks } from "../../dsp/truePeaks.ts";
import { BLOCK_FRAMES } from "../../engine/parts.ts";
import type { Listener } from "../meter.ts";

/** Measures the true peak: the highest level of the sound, also between its samples. */
export class TruePeakLevel implements Listener {
  peak = 0;
  readonly #truePeaks = new TruePeaks();
  readonly #levels = new Float64Array(BLOCK_FRAMES);

  prepare(left: Float32Array, right: Float32Array, from: number, to: number): void {
    this.measure(left, right, from, to);
    this.peak = 0;
  }

  measure(left: Float32Array, right: Float32Array, from: number, to: number): void {
    const levels = this.#levels;
    for (let frame = from; frame < to; frame++) {
      levels[frame - from] = Math.max(Math.abs(left[frame]), Math.abs(right[frame]));
    }
    this.#truePeaks.raise(levels, left, right, from, to, this.peak);
    for (let frame = 0; frame < to - from; frame++) if (levels[frame] > this.peak) this.peak = levels[frame];
  }
}
