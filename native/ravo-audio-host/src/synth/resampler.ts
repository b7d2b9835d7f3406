import * as stretch from "./stretch.ts";

const middle = stretch.middle;
const side = stretch.side;

// A recording is read between its samples by the curve that the sound had there: each sample counts by a sine cardinal
// that fades out after a few of its zeros.
const ZEROS = 8;
const STEPS = 512;
const FADE_STEEPNESS = 8;
/** What a place on the curve can be. Knowing it, the compiler leaves out checks in the loops. */
const PLACES = 0x1fff;
/** Each value of the curve is followed by its distance to the next one. */
const CURVE = buildCurve();

/** Beyond two octaves up so many samples would count that a chord could not keep time. */
const MAX_STRETCH = 4;

/** Plays a recording at any speed. Faster than it was made, it loses what would lie above half the sample rate then. */
export class Resampler {
  /** Where it is in the recording, in frames. */
  position = 0;
  // What is to hold when the next stretch ends.
  rate = 1;
  level = 0;
  #rateBefore = 1;
  #levelBefore = 0;

  /** Begins with rate and level as they are. */
  start() {
    this.#rateBefore = this.rate;
    this.#levelBefore = this.level;
  }

  add(channels: readonly Float32Array[], frames: number) {
    const left = channels[0];
    const right = channels.length > 1 ? channels[1] : left;
    const last = (left.length - 1) | 0;
    let rate = this.#rateBefore;
    const rateChange = (this.rate - rate) / frames;
    let level = this.#levelBefore;
    const levelChange = (this.level - level) / frames;
    const stretched = Math.min(Math.max(rate, this.rate, 1), MAX_STRETCH);
    const reach = ZEROS * stretched;
    const stride = STEPS / stretched;
    let position = this.position;
    for (let frame = 0; frame < frames; frame++) {
      let leftSum = 0;
      let rightSum = 0;
      const from = Math.max(0, Math.ceil(position - reach)) | 0;
      const to = Math.min(last, Math.floor(position + reach)) | 0;
      const nearest = Math.min(Math.floor(position), last) | 0;
      let place = (position - nearest) * stride;
      for (let index = nearest; index >= from; index--) {
        const step = place & PLACES;
        const weight = CURVE[2 * step] + (place - step) * CURVE[2 * step + 1];
        leftSum += weight * left[index];
        rightSum += weight * right[index];
        place += stride;
      }
      place = (nearest + 1 - position) * stride;
      for (let index = nearest + 1; index <= to; index++) {
        const step = place & PLACES;
        const weight = CURVE[2 * step] + (place - step) * CURVE[2 * step + 1];
        leftSum += weight * left[index];
        rightSum += weight * right[index];
        place += stride;
      }
      level += levelChange;
      middle[frame] += ((leftSum + rightSum) * level) / (2 * stretched);
      side[frame] += ((leftSum - rightSum) * level) / (2 * stretched);
      position += rate;
      rate += rateChange;
    }
    this.position = position;
    this.#rateBefore = this.rate;
    this.#levelBefore = this.level;
  }
}

function buildCurve(): Float64Array {
  const size = ZEROS * STEPS;
  const value = (step: number) => {
    const x = step / STEPS;
    if (x >= ZEROS) return 0;
    const fade = besselI0(FADE_STEEPNESS * Math.sqrt(1 - (x / ZEROS) ** 2)) / besselI0(FADE_STEEPNESS);
    return x === 0 ? 1 : (Math.sin(Math.PI * x) / (Math.PI * x)) * fade;
  };
  const curve = new Float64Array(2 * size + 2);
  for (let step = 0; step < size; step++) {
    curve[2 * step] = value(step);
    curve[2 * step + 1] = value(step + 1) - value(step);
  }
  return curve;
}

/** The modified Bessel function of order 0, by its series. */
function besselI0(x: number): number {
  let term = 1;
  let sum = 1;
  for (let index = 1; term > 1e-12 * sum; index++) {
    term *= (x / 2 / index) ** 2;
    sum += term;
  }
  return sum;
}
