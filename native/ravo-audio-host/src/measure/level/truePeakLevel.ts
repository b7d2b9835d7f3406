import { TruePeaks } from "../../dsp/truePeaks.ts";
import type { Listener } from "../meter.ts";

/** Measures the true peak: the highest level of the sound, also between its samples. */
export class TruePeakLevel implements Listener {
  peak = 0;
  readonly #truePeaks = new TruePeaks();

  prepare(left: Float32Array, right: Float32Array, from: number, to: number): void {
    this.measure(left, right, from, to);
    this.peak = 0;
  }

  measure(left: Float32Array, right: Float32Array, from: number, to: number): void {
    this.peak = this.#truePeaks.highest(left, right, from, to, this.peak);
  }
}
