/**
 * Holds every peak for one to two spans, so that the dynamics follow the height of a wave and not each of its swings.
 */
export class PeakHold {
  #span = 1;
  #framesLeft = 1;
  #recent = 0;
  #before = 0;

  setSpan(frames: number): void {
    this.#span = Math.max(1, Math.round(frames));
    this.#framesLeft = Math.min(this.#framesLeft, this.#span);
  }

  /** Replaces each level by the peak that is held at that frame. */
  hold(levels: Float64Array, frames: number): void {
    let recent = this.#recent;
    let before = this.#before;
    let framesLeft = this.#framesLeft;
    for (let frame = 0; frame < frames; frame++) {
      const level = levels[frame]!;
      if (level > recent) recent = level;
      if (before > recent) levels[frame] = before;
      else levels[frame] = recent;
      if (--framesLeft === 0) {
        before = recent;
        recent = 0;
        framesLeft = this.#span;
      }
    }
    this.#recent = recent;
    this.#before = before;
    this.#framesLeft = framesLeft;
  }

  /** Hands its state to the WebAssembly core's loop, which holds the peaks itself. */
  lend(numbers: Float64Array, at: number): void {
    numbers[at] = this.#span;
    numbers[at + 1] = this.#framesLeft;
    numbers[at + 2] = this.#recent;
    numbers[at + 3] = this.#before;
  }

  takeBack(numbers: Float64Array, at: number): void {
    this.#framesLeft = numbers[at + 1]!;
    this.#recent = numbers[at + 2]!;
    this.#before = numbers[at + 3]!;
  }

  clear(): void {
    this.#recent = this.#before = 0;
    this.#framesLeft = this.#span;
  }
}
