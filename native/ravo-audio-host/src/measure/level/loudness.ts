import type { Listener } from "../meter.ts";
import { KWeighting } from "./kWeighting.ts";

/** Loudness is measured in steps this short, so that a short sound is caught whole wherever it begins. */
const STEPS_PER_SECOND = 100;
const MOMENTARY_STEPS = 40;
const SHORT_TERM_STEPS = 300;
/** How many steps lie between the starts of two gating blocks. */
const BLOCK_STEPS = 10;

const ABSOLUTE_GATE = -70;
const INTEGRATED_GATE = -10;
const RANGE_GATE = -20;

/** Loudness after ITU-R BS.1770-4, and its range after EBU Tech 3342. */
export class Loudness implements Listener {
  readonly #weighting: KWeighting;
  readonly #stepFrames: number;
  /** The power of each of the latest steps. */
  readonly #steps = new Float64Array(SHORT_TERM_STEPS);
  readonly #momentary: number[] = [];
  readonly #shortTerm: number[] = [];
  #stepCount = 0;
  #framesInStep = 0;
  #energy = 0;
  #highestMomentary = 0;
  #highestShortTerm = 0;

  constructor(sampleRate: number) {
    this.#weighting = new KWeighting(sampleRate);
    this.#stepFrames = Math.round(sampleRate / STEPS_PER_SECOND);
  }

  prepare(left: Float32Array, right: Float32Array, from: number, to: number): void {
    this.#weighting.energy(left, right, from, to);
  }

  measure(left: Float32Array, right: Float32Array, from: number, to: number): void {
    for (let start = from; start < to; ) {
      const end = Math.min(to, start + this.#stepFrames - this.#framesInStep);
      this.#energy += this.#weighting.energy(left, right, start, end);
      this.#framesInStep += end - start;
      if (this.#framesInStep === this.#stepFrames) this.#endStep();
      start = end;
    }
  }

  /** Null when no block is above the gate, or when the sound is shorter than a block. */
  get integrated(): number | null {
    const audible = this.#momentary.filter(isLouderThan(ABSOLUTE_GATE));
    const gate = loudnessOf(mean(audible)) + INTEGRATED_GATE;
    return finite(loudnessOf(mean(audible.filter(isLouderThan(gate)))));
  }

  get momentaryMax(): number | null {
    return finite(loudnessOf(this.#highestMomentary));
  }

  get shortTermMax(): number | null {
    return finite(loudnessOf(this.#highestShortTerm));
  }

  get range(): number | null {
    const audible = this.#shortTerm.filter(isLouderThan(ABSOLUTE_GATE));
    const gate = loudnessOf(mean(audible)) + RANGE_GATE;
    const levels = audible.filter(isLouderThan(gate)).sort((one, other) => one - other);
    const level = (part: number) => loudnessOf(levels[Math.round((levels.length - 1) * part)]);
    return levels.length === 0 ? null : level(0.95) - level(0.1);
  }

  #endStep() {
    this.#steps[this.#stepCount % SHORT_TERM_STEPS] = this.#energy / this.#stepFrames;
    this.#energy = this.#framesInStep = 0;
    this.#stepCount++;
    const startsBlock = this.#stepCount % BLOCK_STEPS === 0;
    if (this.#stepCount >= MOMENTARY_STEPS) {
      const power = this.#lastPower(MOMENTARY_STEPS);
      this.#highestMomentary = Math.max(this.#highestMomentary, power);
      if (startsBlock) this.#momentary.push(power);
    }
    if (this.#stepCount >= SHORT_TERM_STEPS) {
      const power = this.#lastPower(SHORT_TERM_STEPS);
      this.#highestShortTerm = Math.max(this.#highestShortTerm, power);
      if (startsBlock) this.#shortTerm.push(power);
    }
  }

  #lastPower(steps: number): number {
    let sum = 0;
    for (let step = this.#stepCount - steps; step < this.#stepCount; step++)
      sum += this.#steps[step % SHORT_TERM_STEPS];
    return sum / steps;
  }
}

function isLouderThan(loudness: number): (power: number) => boolean {
  const gate = 10 ** ((loudness + 0.691) / 10);
  return (power) => power > gate;
}

function loudnessOf(power: number): number {
  return 10 * Math.log10(power) - 0.691;
}

function mean(values: readonly number[]): number {
  return values.reduce((sum, value) => sum + value, 0) / values.length;
}

/** The mean of no values isn't a number, and the level of silence is infinite: both become null. */
function finite(value: number): number | null {
  return Number.isFinite(value) ? value : null;
}
