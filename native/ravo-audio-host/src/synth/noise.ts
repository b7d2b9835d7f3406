import * as stretch from "./stretch.ts";

const middle = stretch.middle;

/** White noise that repeats itself exactly for the same seed. */
export class Noise {
  /** The level for the end of the next stretch. */
  level = 0;
  #levelBefore = 0;
  #bits = 1;

  /** Starts at the current level, without a glide. */
  start(seed: number) {
    this.#levelBefore = this.level;
    // An odd number, so never 0: the generator would give nothing else from then on.
    this.#bits = Math.imul(seed + 1, 0x9e3779b1) | 1;
  }

  add(frames: number) {
    let level = this.#levelBefore;
    const levelChange = (this.level - level) / frames;
    this.#levelBefore = this.level;
    if (level === 0 && levelChange === 0) return;
    let bits = this.#bits | 0;
    const end = frames | 0;
    for (let frame = 0; frame < end; frame++) {
      bits ^= bits << 13;
      bits ^= bits >>> 17;
      bits ^= bits << 5;
      level += levelChange;
      middle[frame] += (level * bits) / 2 ** 31;
    }
    this.#bits = bits;
  }
}
