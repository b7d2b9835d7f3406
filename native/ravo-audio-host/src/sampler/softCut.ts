import { softEdge, softEdgeFrames } from "../dsp/softEdge.ts";

/** Fades out a sound that has to end early, fast but without a click. */
export class SoftCut {
  readonly #frames: number;
  #framesLeft = Number.POSITIVE_INFINITY;

  constructor(sampleRate: number) {
    this.#frames = softEdgeFrames(sampleRate);
  }

  get isOver(): boolean {
    return this.#framesLeft === 0;
  }

  reset(): void {
    this.#framesLeft = Number.POSITIVE_INFINITY;
  }

  begin(): void {
    this.#framesLeft = Math.min(this.#framesLeft, this.#frames);
  }

  /** Lowers the levels of the next frames. */
  apply(levels: Float32Array, frames: number): void {
    if (this.#framesLeft > this.#frames) return;
    for (let frame = 0; frame < frames; frame++) {
      levels[frame] *= softEdge(this.#framesLeft / this.#frames);
      if (this.#framesLeft > 0) this.#framesLeft--;
    }
  }
}
