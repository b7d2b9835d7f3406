/*
 * Delays two channels in place with a pair of ring buffers, whose position carries over between
 * calls.
 */
import { powerOfTwoFrom } from "../dsp/powerOfTwo.ts";

/** Holds both channels back by a fixed, short time. */
export class LatencyDelay {
  frames = 0;
  readonly #left: Float32Array;
  readonly #right: Float32Array;
  readonly #mask: number;
  #position = 0;

  constructor(maxFrames: number) {
    // One slot more than the longest delay, because each frame is written before the delayed one
    // is read. The size must be a power of two for the mask to wrap.
    const size = powerOfTwoFrom(maxFrames + 1);
    this.#left = new Float32Array(size);
    this.#right = new Float32Array(size);
    this.#mask = size - 1;
  }

  process(left: Float32Array, right: Float32Array, from: number, to: number): void {
    if (this.frames === 0) return;
    const heldLeft = this.#left;
    const heldRight = this.#right;
    const mask = this.#mask;
    let write = this.#position;
    // This may be negative, and the mask still wraps it: -3 & 255 is 253.
    let read = write - this.frames;
    for (let frame = from; frame < to; frame++, write++, read++) {
      heldLeft[write & mask] = left[frame]!;
      heldRight[write & mask] = right[frame]!;
      left[frame] = heldLeft[read & mask]!;
      right[frame] = heldRight[read & mask]!;
    }
    this.#position = write & mask;
  }

  clear(): void {
    this.#left.fill(0);
    this.#right.fill(0);
  }
}
