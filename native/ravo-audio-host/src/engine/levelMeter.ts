import { core, isInCore, newCoreDoubles } from "../dsp/core.ts";
import type { StereoBlock } from "./stereoBlock.ts";

/**
 * Displays read a meter some ten times a second. A peak must not vanish between two readings, nor hide what follows it.
 */
const FALL_DB_PER_SECOND = 120;
const MEAN_SECONDS = 0.1;

/** Peak and power, as the core's loops answer them. */
const measured = newCoreDoubles(2);

/** How loud a sound is right now; 1 is full scale. */
export class LevelMeter {
  peak = 0;
  readonly #framesPerSecond: number;
  #power = 0;

  constructor(sampleRate: number) {
    this.#framesPerSecond = sampleRate;
  }

  get rms(): number {
    return Math.sqrt(this.#power);
  }

  get isStill(): boolean {
    return this.peak === 0 && this.#power === 0;
  }

  read({ left, right }: StereoBlock, frames: number): void {
    let peak = 0;
    let power = 0;
    if (core && isInCore(left, right)) {
      core.measure(left.byteOffset, right.byteOffset, frames, measured.byteOffset);
      peak = measured[0];
      power = measured[1];
    } else {
      for (let frame = 0; frame < frames; frame++) {
        const leftSample = left[frame];
        const rightSample = right[frame];
        peak = Math.max(peak, Math.abs(leftSample), Math.abs(rightSample));
        power += leftSample * leftSample + rightSample * rightSample;
      }
    }
    this.#fall(frames);
    this.peak = Math.max(peak, this.peak);
    this.#power += (power / 2 / frames) * (1 - Math.exp(-frames / (MEAN_SECONDS * this.#framesPerSecond)));
  }

  /** Lets the levels fall during a block of silence. */
  rest(frames: number): void {
    if (this.peak > 0 || this.#power > 0) this.#fall(frames);
  }

  clear(): void {
    this.peak = 0;
    this.#power = 0;
  }

  #fall(frames: number) {
    const seconds = frames / this.#framesPerSecond;
    const peak = this.peak * 10 ** ((-FALL_DB_PER_SECOND / 20) * seconds);
    const power = this.#power * Math.exp(-seconds / MEAN_SECONDS);
    // Levels that nobody could see or hear count as silence.
    this.peak = peak > 1e-7 ? peak : 0;
    this.#power = power > 1e-14 ? power : 0;
  }
}
