/** Smears a sound over a few milliseconds without colouring it: an all-pass for each channel. */
export class Diffuser {
  readonly #left: Float32Array;
  readonly #right: Float32Array;
  #leftAt = 0;
  #rightAt = 0;
  /** Below zero until the first sound. */
  #returning = -1;

  constructor(leftFrames: number, rightFrames: number) {
    this.#left = new Float32Array(Math.max(1, Math.round(leftFrames)));
    this.#right = new Float32Array(Math.max(1, Math.round(rightFrames)));
  }

  /** The more returns, the longer it smears; it gets there by the end of the stretch. */
  process(left: Float32Array, right: Float32Array, from: number, to: number, returning: number): void {
    const ringLeft = this.#left;
    const ringRight = this.#right;
    let back = this.#returning < 0 ? returning : this.#returning;
    const step = (returning - back) / (to - from);
    let leftAt = this.#leftAt;
    let rightAt = this.#rightAt;
    for (let frame = from; frame < to; frame++) {
      back += step;
      const heldLeft = ringLeft[leftAt]!;
      const heldRight = ringRight[rightAt]!;
      const nextLeft = left[frame]! - back * heldLeft;
      const nextRight = right[frame]! - back * heldRight;
      ringLeft[leftAt] = nextLeft;
      ringRight[rightAt] = nextRight;
      left[frame] = heldLeft + back * nextLeft;
      right[frame] = heldRight + back * nextRight;
      if (++leftAt === ringLeft.length) leftAt = 0;
      if (++rightAt === ringRight.length) rightAt = 0;
    }
    this.#returning = returning;
    this.#leftAt = leftAt;
    this.#rightAt = rightAt;
  }

  clear(): void {
    this.#left.fill(0);
    this.#right.fill(0);
  }
}
