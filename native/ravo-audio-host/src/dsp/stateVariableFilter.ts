import { core, isInCore, newCoreDoubles } from "./core.ts";
import { Ramps } from "./ramps.ts";
import { settled } from "./settled.ts";

// The places of the ramps: the logarithm of the warped frequency, 1/Q, and the levels of the dry sound, of the band
// around the frequency and of what lies below it.
const WARP = 0;
const DAMPING = 1;
const DRY = 2;
const BAND = 3;
const LOW = 4;

/** What the WebAssembly core's loop reads: the settings, then the state of both channels. */
const numbers = newCoreDoubles(12);

/**
 * A second-order filter for both channels. Its response is that of the analog filter, warped so that infinity lies at
 * half the sample rate, and it stays stable while its settings move.
 */
export class StateVariableFilter {
  readonly #ramps = new Ramps(5);
  #left1 = 0;
  #left2 = 0;
  #right1 = 0;
  #right2 = 0;

  constructor() {
    this.#ramps.aim(DRY, 1);
    this.#ramps.aim(DAMPING, 1);
    this.#ramps.start(0);
  }

  /** `warp` is `warpedFrequency` of the filter's frequency. */
  aim(warp: number, damping: number, dry: number, band: number, low: number, frames: number): void {
    const ramps = this.#ramps;
    ramps.aim(WARP, Math.log(warp));
    ramps.aim(DAMPING, damping);
    if (this.#isNeutral) {
      // Nothing was heard of the old frequency, so the filter needn't glide from there.
      ramps.now[WARP] = Math.log(warp);
      ramps.now[DAMPING] = damping;
    }
    ramps.aim(DRY, dry);
    ramps.aim(BAND, band);
    ramps.aim(LOW, low);
    ramps.start(frames);
  }

  /** Lets the sound through as it is. */
  aimNeutral(frames: number): void {
    this.#ramps.aim(DRY, 1);
    this.#ramps.aim(BAND, 0);
    this.#ramps.aim(LOW, 0);
    this.#ramps.start(frames);
  }

  process(left: Float32Array, right: Float32Array, from: number, to: number): void {
    const ramps = this.#ramps;
    for (let start = from; start < to; ) {
      const end = ramps.corner(start, to);
      if (ramps.isMoving) this.#processMoving(left, right, start, end);
      else if (this.#isNeutral) this.clear();
      else this.#processSteady(left, right, start, end);
      ramps.advance(end - start);
      start = end;
    }
  }

  clear(): void {
    this.#left1 = this.#left2 = this.#right1 = this.#right2 = 0;
  }

  get #isNeutral(): boolean {
    const { now } = this.#ramps;
    return !this.#ramps.isMoving && now[DRY] === 1 && now[BAND] === 0 && now[LOW] === 0;
  }

  #processSteady(left: Float32Array, right: Float32Array, from: number, to: number) {
    const { now } = this.#ramps;
    const warp = Math.exp(now[WARP]!);
    const dry = now[DRY]!;
    const band = now[BAND]!;
    const low = now[LOW]!;
    const a1 = 1 / (1 + warp * (warp + now[DAMPING]!));
    const a2 = warp * a1;
    const a3 = warp * a2;
    // The same steps as while moving, gathered into one product for each state, which halves the time.
    const first1 = 2 * a1 - 1;
    const second2 = 1 - 2 * a3;
    const cross = 2 * a2;
    const input2 = 2 * a3;
    const outInput = dry + band * a2 + low * a3;
    const out1 = band * a1 + low * a2;
    const out2 = low - band * a2 - low * a3;
    if (core && isInCore(left, right)) {
      numbers[0] = outInput;
      numbers[1] = out1;
      numbers[2] = out2;
      numbers[3] = first1;
      numbers[4] = second2;
      numbers[5] = cross;
      numbers[6] = cross;
      numbers[7] = input2;
      numbers[8] = this.#left1;
      numbers[9] = this.#right1;
      numbers[10] = this.#left2;
      numbers[11] = this.#right2;
      core.filter(left.byteOffset + 4 * from, right.byteOffset + 4 * from, to - from, numbers.byteOffset);
      this.#keep(numbers[8]!, numbers[10]!, numbers[9]!, numbers[11]!);
      return;
    }
    let left1 = this.#left1;
    let left2 = this.#left2;
    let right1 = this.#right1;
    let right2 = this.#right2;
    for (let frame = from; frame < to; frame++) {
      const inLeft = left[frame]!;
      const inRight = right[frame]!;
      left[frame] = outInput * inLeft + out1 * left1 + out2 * left2;
      right[frame] = outInput * inRight + out1 * right1 + out2 * right2;
      const nextLeft = cross * (inLeft - left2) + first1 * left1;
      const nextRight = cross * (inRight - right2) + first1 * right1;
      left2 = input2 * inLeft + cross * left1 + second2 * left2;
      right2 = input2 * inRight + cross * right1 + second2 * right2;
      left1 = nextLeft;
      right1 = nextRight;
    }
    this.#keep(left1, left2, right1, right2);
  }

  #processMoving(left: Float32Array, right: Float32Array, from: number, to: number) {
    const { now, step } = this.#ramps;
    let warp = Math.exp(now[WARP]!);
    const warpRatio = Math.exp(step[WARP]!);
    let damping = now[DAMPING]!;
    let dry = now[DRY]!;
    let band = now[BAND]!;
    let low = now[LOW]!;
    let left1 = this.#left1;
    let left2 = this.#left2;
    let right1 = this.#right1;
    let right2 = this.#right2;
    for (let frame = from; frame < to; frame++) {
      warp *= warpRatio;
      damping += step[DAMPING]!;
      dry += step[DRY]!;
      band += step[BAND]!;
      low += step[LOW]!;
      const a1 = 1 / (1 + warp * (warp + damping));
      const a2 = warp * a1;
      const a3 = warp * a2;
      const inLeft = left[frame]!;
      const inRight = right[frame]!;
      const highLeft = inLeft - left2;
      const highRight = inRight - right2;
      const bandLeft = a1 * left1 + a2 * highLeft;
      const bandRight = a1 * right1 + a2 * highRight;
      const lowLeft = left2 + a2 * left1 + a3 * highLeft;
      const lowRight = right2 + a2 * right1 + a3 * highRight;
      left1 = 2 * bandLeft - left1;
      right1 = 2 * bandRight - right1;
      left2 = 2 * lowLeft - left2;
      right2 = 2 * lowRight - right2;
      left[frame] = dry * inLeft + band * bandLeft + low * lowLeft;
      right[frame] = dry * inRight + band * bandRight + low * lowRight;
    }
    this.#keep(left1, left2, right1, right2);
  }

  #keep(left1: number, left2: number, right1: number, right2: number) {
    this.#left1 = settled(left1);
    this.#left2 = settled(left2);
    this.#right1 = settled(right1);
    this.#right2 = settled(right2);
  }
}

export function warpedFrequency(hz: number, sampleRate: number): number {
  return Math.tan((Math.PI * hz) / sampleRate);
}
