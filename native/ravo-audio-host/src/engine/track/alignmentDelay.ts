import { powerOfTwoFrom } from "../../dsp/powerOfTwo.ts";
import { softEdge } from "../../dsp/softEdge.ts";
import type { StereoBlock } from "../stereoBlock.ts";

const MAX_SECONDS = 1;
const CHANGE_SECONDS = 0.01;

/** The latency compensation of a track: delays it so that it lines up with tracks whose effects take longer. */
export class AlignmentDelay {
  readonly #sampleRate: number;
  #frames = 0;
  #framesBefore = 0;
  #changeLeft = 0;
  // Enlarged when they are first needed, since most tracks aren't delayed.
  #left = new Float32Array(1);
  #right = new Float32Array(1);
  #position = 0;
  #silentFrames = Number.POSITIVE_INFINITY;

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
  }

  /** True while it holds sound that is still to come out. */
  get isRinging(): boolean {
    return this.#silentFrames < Math.max(this.#frames, this.#framesBefore);
  }

  setFrames(wanted: number, isSounding: boolean): void {
    const frames = Math.min(Math.max(0, wanted), MAX_SECONDS * this.#sampleRate);
    if (frames === this.#frames) return;
    // Without a delay, nothing is written into the buffers, so what they hold is old.
    if (this.#frames === 0 && this.#changeLeft === 0) this.clear();
    this.#reserve(frames + 1);
    this.#framesBefore = this.#frames;
    this.#frames = frames;
    this.#changeLeft = isSounding ? Math.round(CHANGE_SECONDS * this.#sampleRate) : 0;
  }

  process({ left, right }: StereoBlock, from: number, to: number): void {
    if (this.#frames === 0 && this.#changeLeft === 0) return;
    const heldLeft = this.#left;
    const heldRight = this.#right;
    const mask = heldLeft.length - 1;
    let write = this.#position;
    for (let frame = from; frame < to; frame++, write++) {
      this.#silentFrames = left[frame] === 0 && right[frame] === 0 ? this.#silentFrames + 1 : 0;
      heldLeft[write & mask] = left[frame];
      heldRight[write & mask] = right[frame];
      const read = (write - this.#frames) & mask;
      left[frame] = heldLeft[read];
      right[frame] = heldRight[read];
      if (this.#changeLeft > 0) {
        const readBefore = (write - this.#framesBefore) & mask;
        const before = softEdge(this.#changeLeft-- / (CHANGE_SECONDS * this.#sampleRate));
        left[frame] += before * (heldLeft[readBefore] - left[frame]);
        right[frame] += before * (heldRight[readBefore] - right[frame]);
      }
    }
    this.#position = write & mask;
  }

  clear(): void {
    this.#left.fill(0);
    this.#right.fill(0);
    this.#silentFrames = Number.POSITIVE_INFINITY;
  }

  /** Enlarges the buffers, and keeps the sound that is in them. */
  #reserve(frames: number) {
    const length = this.#left.length;
    if (frames <= length) return;
    const longer = powerOfTwoFrom(frames);
    const move = (from: Float32Array) => {
      const to = new Float32Array(longer);
      for (let back = 1; back <= length; back++) {
        to[(this.#position - back) & (longer - 1)] = from[(this.#position - back) & (length - 1)];
      }
      return to;
    };
    this.#left = move(this.#left);
    this.#right = move(this.#right);
  }
}
