/*
 * Keeps the peak and the count of samples above full scale over all blocks that it measures.
 */
import { EncodeError } from "./encodeError.ts";

export class LevelMeter {
  /** The largest magnitude; 1 is full scale. */
  peak = 0;
  samplesAboveFull = 0;

  measure(samples: Float32Array): void {
    for (let index = 0; index < samples.length; index++) {
      const level = Math.abs(samples[index]);
      // NaN fails both comparisons, so it gets past this shortcut to the check below.
      if (level <= this.peak && level <= 1) continue;
      if (!Number.isFinite(level)) throw new EncodeError("input_invalid", "The input has samples that are no numbers.");
      if (level > 1) this.samplesAboveFull++;
      if (level > this.peak) this.peak = level;
    }
  }
}
