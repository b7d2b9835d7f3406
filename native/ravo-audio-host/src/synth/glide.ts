/** A list of numbers, each of which can glide to a new value in a straight line. */
export class Glide {
  readonly values: Float64Array;
  readonly #goals: Float64Array;
  readonly #framesLeft: Float64Array;
  /** The places of the numbers that are gliding, so that a list at rest costs nothing. */
  readonly #moving: Uint16Array;
  #movingCount = 0;

  constructor(size: number) {
    this.values = new Float64Array(size);
    this.#goals = new Float64Array(size);
    this.#framesLeft = new Float64Array(size);
    this.#moving = new Uint16Array(size);
  }

  get isMoving(): boolean {
    return this.#movingCount > 0;
  }

  jumpTo(values: Float64Array) {
    this.values.set(values);
    this.#goals.set(values);
    this.#framesLeft.fill(0);
    this.#movingCount = 0;
  }

  /** Setting the same goal again doesn't restart the glide, which would delay its end. */
  glideTo(place: number, goal: number, frames: number) {
    if (this.#goals[place] === goal) return;
    this.#goals[place] = goal;
    if (this.#framesLeft[place] === 0) this.#moving[this.#movingCount++] = place;
    this.#framesLeft[place] = Math.max(1, frames);
  }

  advance(frames: number) {
    for (let index = this.#movingCount - 1; index >= 0; index--) {
      const place = this.#moving[index];
      const left = this.#framesLeft[place];
      if (left > frames) {
        this.values[place] += ((this.#goals[place] - this.values[place]) * frames) / left;
        this.#framesLeft[place] = left - frames;
      } else {
        this.values[place] = this.#goals[place];
        this.#framesLeft[place] = 0;
        this.#moving[index] = this.#moving[--this.#movingCount];
      }
    }
  }
}
