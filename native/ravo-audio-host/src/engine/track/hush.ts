import { softEdge, softEdgeFrames } from "../../sampler/softEdge.ts";
import type { StereoBlock } from "../stereoBlock.ts";

/** The sound falls in one edge and stays away for another, in which voices that were cut end too. */
const SILENT_EDGES = 2;
/** Then it comes back, with what is still held. */
const EDGES = SILENT_EDGES + 1;

/** After so many frames nothing rings on. */
export function hushFrames(sampleRate: number): number {
  return SILENT_EDGES * softEdgeFrames(sampleRate);
}

/** Silences a sound for a moment, in which all that rings on can be forgotten without a click. */
export class Hush {
  readonly #edgeFrames: number;
  #framesLeft = 0;

  constructor(sampleRate: number) {
    this.#edgeFrames = softEdgeFrames(sampleRate);
  }

  get isActive(): boolean {
    return this.#framesLeft > 0;
  }

  begin(): void {
    this.#framesLeft = EDGES * this.#edgeFrames;
  }

  end(): void {
    this.#framesLeft = 0;
  }

  apply({ left, right }: StereoBlock, frames: number): void {
    for (let frame = 0; frame < frames; frame++) {
      const edgesLeft = Math.max(0, this.#framesLeft - frame) / this.#edgeFrames;
      const level = edgesLeft > 1 ? softEdge(Math.max(0, edgesLeft - SILENT_EDGES)) : softEdge(1 - edgesLeft);
      left[frame] *= level;
      right[frame] *= level;
    }
  }

  /** True once: when it has become silent. */
  advance(frames: number): boolean {
    const before = this.#framesLeft;
    this.#framesLeft = Math.max(0, before - frames);
    return before > this.#edgeFrames && this.#framesLeft <= this.#edgeFrames;
  }
}
