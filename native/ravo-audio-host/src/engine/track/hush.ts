import { softEdge, softEdgeFrames } from "../../dsp/softEdge.ts";
import { BLOCK_FRAMES } from "../parts.ts";
import type { StereoBlock } from "../stereoBlock.ts";

/**
 * The time from the start of the fade-out to the start of the fade-in, in lengths of a fade. Voices that were cut have
 * ended by then, too.
 */
const SILENT_EDGES = 2;

/** The length of the whole silence. After it nothing rings on, and notes that are still held are as loud as before. */
export function hushFrames(sampleRate: number): number {
  return (SILENT_EDGES + 1) * softEdgeFrames(sampleRate) + BLOCK_FRAMES;
}

/**
 * Silences a track for a moment, in which everything that rings on can be cleared without a click. The sound fades out
 * behind the effects, but fades in before them: a sudden start would click in an empty reverb.
 */
export class Hush {
  readonly #edgeFrames: number;
  // The frames since the fade-out or the fade-in has begun; infinite when there is none.
  #fallenFrames = Number.POSITIVE_INFINITY;
  #risenFrames = Number.POSITIVE_INFINITY;

  constructor(sampleRate: number) {
    this.#edgeFrames = softEdgeFrames(sampleRate);
  }

  get isActive(): boolean {
    return this.isFalling || this.isRising;
  }

  get isFalling(): boolean {
    return this.#fallenFrames < Number.POSITIVE_INFINITY;
  }

  get isRising(): boolean {
    return this.#risenFrames < this.#edgeFrames;
  }

  begin(): void {
    this.#fallenFrames = this.isFalling ? Math.min(this.#fallenFrames, this.#edgeFrames) : 0;
  }

  fall({ left, right }: StereoBlock, frames: number): void {
    for (let frame = 0; frame < frames; frame++) {
      const level = softEdge(Math.max(0, 1 - (this.#fallenFrames + frame) / this.#edgeFrames));
      left[frame] *= level;
      right[frame] *= level;
    }
  }

  /** True once the silence has lasted long enough: what rings on is to be cleared now. */
  endFall(frames: number, isHeld: boolean): boolean {
    this.#fallenFrames += frames;
    if (this.#fallenFrames < SILENT_EDGES * this.#edgeFrames) return false;
    this.#fallenFrames = Number.POSITIVE_INFINITY;
    if (isHeld) this.#risenFrames = 0;
    return true;
  }

  rise({ left, right }: StereoBlock, from: number, to: number): void {
    for (let frame = from; frame < to; frame++) {
      const level = softEdge(Math.min(1, this.#risenFrames++ / this.#edgeFrames));
      left[frame] *= level;
      right[frame] *= level;
    }
  }
}
