/**
 * Holds every peak for one to two spans, so that the dynamics go by the height of a wave and not by where in the wave
 * they are.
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

  /** Replaces the first so many levels by the peaks held at their time. */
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

  /** Its state for the core's loop, which holds peaks as it finds them. */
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
