import { StateVariableFilter, warpedFrequency } from "../../dsp/stateVariableFilter.ts";
import type { EffectCore } from "../effectCore.ts";
import type { DescriptorOf } from "../effectKind.ts";

const LOW_HZ = 200;
const MID_HZ = 1000;
const MID_Q = 0.7;
const HIGH_HZ = 4000;

/** The rate for which the response is drawn; at every other rate it has to sound the same. */
const DRAWN_SAMPLE_RATE = 48000;

// Meeting the drawn curve here keeps the high shelf within half a decibel of it up to 20 kHz.
const FIT_LOWER_HZ = 14000;
const FIT_UPPER_HZ = 18500;

export class EqEffect implements EffectCore<DescriptorOf<"eq">> {
  readonly latencyFrames = 0;
  readonly tailFrames: number;
  readonly #sampleRate: number;
  readonly #low = new StateVariableFilter();
  readonly #mid = new StateVariableFilter();
  readonly #high = new StateVariableFilter();

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
    this.tailFrames = Math.ceil(0.2 * sampleRate);
  }

  configure(descriptor: DescriptorOf<"eq">, frames: number): void {
    aimLowShelf(this.#low, descriptor.lowDb, this.#sampleRate, frames);
    aimPeak(this.#mid, descriptor.midDb, this.#sampleRate, frames);
    aimHighShelf(this.#high, descriptor.highDb, this.#sampleRate, frames);
  }

  process(left: Float32Array, right: Float32Array, from: number, to: number): void {
    this.#low.process(left, right, from, to);
    this.#mid.process(left, right, from, to);
    this.#high.process(left, right, from, to);
  }

  clear(): void {
    this.#low.clear();
    this.#mid.clear();
    this.#high.clear();
  }
}

// The bands in terms of the analog frequency s, with A² as their gain:
// low shelf (s² + 2s + A) · A / (As² + 2s + 1), peak (s² + sA/Q + 1) / (s² + s/(AQ) + 1),
// high shelf (As² + 2s + 1) · A / (s² + 2s + A).

function aimLowShelf(section: StateVariableFilter, db: number, sampleRate: number, frames: number) {
  const root = 10 ** (db / 80);
  const warp = warpedFrequency(LOW_HZ, sampleRate) / root;
  section.aim(warp, 2 / root, 1, 2 * root - 2 / root, root ** 4 - 1, frames);
}

function aimPeak(section: StateVariableFilter, db: number, sampleRate: number, frames: number) {
  const gain = 10 ** (db / 40);
  const damping = 1 / (gain * MID_Q);
  section.aim(warpedFrequency(MID_HZ, sampleRate), damping, 1, damping * (gain ** 2 - 1), 0, frames);
}

/**
 * This shelf reaches up to where a sample rate bends the response. So at other rates than the drawn one, what shapes
 * its upper end (the zeros of a cut, the poles of a boost) is chosen to meet the drawn curve at two frequencies.
 */
function aimHighShelf(section: StateVariableFilter, db: number, sampleRate: number, frames: number) {
  if (db === 0) return section.aimNeutral(frames);
  const gain = 10 ** (db / 40);
  const warp = warpedFrequency(Math.min(HIGH_HZ, 0.45 * sampleRate), sampleRate);
  zeros.second = gain;
  zeros.first = 2;
  poles.second = 1 / gain;
  poles.first = 2 / gain;
  if (sampleRate !== DRAWN_SAMPLE_RATE) {
    const lower = Math.min(FIT_LOWER_HZ, 0.3 * sampleRate);
    const upper = Math.min(FIT_UPPER_HZ, 0.45 * sampleRate);
    const w1 = (warpedFrequency(lower, sampleRate) / warp) ** 2;
    const w2 = (warpedFrequency(upper, sampleRate) / warp) ** 2;
    const drawn1 = drawnHighShelfPower(lower, gain);
    const drawn2 = drawnHighShelfPower(upper, gain);
    if (db < 0) meet(zeros, w1, drawn1 * power(poles, w1), w2, drawn2 * power(poles, w2));
    else meet(poles, w1, power(zeros, w1) / drawn1, w2, power(zeros, w2) / drawn2);
  }
  const scale = Math.sqrt(poles.second);
  const damping = poles.first / scale;
  const high = zeros.second / poles.second;
  section.aim(warp / scale, damping, high, zeros.first / scale - high * damping, 1 - high, frames);
}

/** second · s² + first · s + 1 */
interface Polynomial {
  second: number;
  first: number;
}

// Reused, since settings also change while the sound plays, where nothing may be allocated.
const zeros: Polynomial = { second: 1, first: 2 };
const poles: Polynomial = { second: 1, first: 2 };

/** The polynomial's power at the frequency whose square is w. */
function power({ second, first }: Polynomial, w: number): number {
  return (1 - second * w) ** 2 + first ** 2 * w;
}

function meet(polynomial: Polynomial, w1: number, power1: number, w2: number, power2: number) {
  const slope1 = (power1 - 1) / w1;
  const slope2 = (power2 - 1) / w2;
  polynomial.second = Math.sqrt(Math.max(1e-6, (slope2 - slope1) / (w2 - w1)));
  polynomial.first = Math.sqrt(Math.max(1e-6, slope1 - polynomial.second ** 2 * w1 + 2 * polynomial.second));
}

function drawnHighShelfPower(hz: number, gain: number): number {
  const w = (warpedFrequency(hz, DRAWN_SAMPLE_RATE) / warpedFrequency(HIGH_HZ, DRAWN_SAMPLE_RATE)) ** 2;
  return ((1 - gain * w) ** 2 + 4 * w) / ((1 - w / gain) ** 2 + (4 * w) / gain ** 2);
}
