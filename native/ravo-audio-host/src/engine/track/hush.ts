import { softEdge, softEdgeFrames } from "../../dsp/softEdge.ts";
import { BLOCK_FRAMES } from "../parts.ts";
import type { StereoBlock } from "../stereoBlock.ts";

/** The sound falls in one edge and stays away for another, in which voices that were cut end too. */
const SILENT_EDGES = 2;

/** After so many frames nothing rings on, and what is still held is as loud as before. */
export function hushFrames(sampleRate: number): number {
  return (SILENT_EDGES + 1) * softEdgeFrames(sampleRate) + BLOCK_FRAMES;
}

/**
 * Silences a track for a moment, in which all that rings on can be forgotten without a click. The sound falls behind the
 * effects and comes back in front of them: what enters an empty reverb all at once would click there.
 */
export class Hush {
  readonly #edgeFrames: number;
  // Since the sound began to fall or to rise; without an end when it does neither.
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

  /** True when it has been silent for long enough: all that rang on is to be forgotten now. */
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
