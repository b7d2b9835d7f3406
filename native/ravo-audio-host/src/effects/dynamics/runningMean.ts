/** The mean of the latest values, as many as its width says. */
export class RunningMean {
  readonly #values: Float64Array;
  #width = 1;
  #position = 0;
  #sum = 0;

  constructor(maxWidth: number) {
    this.#values = new Float64Array(maxWidth);
  }

  /** Starts anew, as if the value had always been this. */
  reset(width: number, value: number): void {
    this.#width = width;
    this.#position = 0;
    this.#sum = width * value;
    this.#values.fill(value, 0, width);
  }

  /** Replaces each value by the mean at that frame. */
  process(values: Float64Array, from: number, to: number): void {
    const last = this.#values;
    const width = this.#width;
    let position = this.#position;
    let sum = this.#sum;
    for (let index = from; index < to; index++) {
      const value = values[index]!;
      sum += value - last[position]!;
      last[position] = value;
      values[index] = sum / width;
      if (++position === width) {
        position = 0;
        // Added up anew from time to time, so that rounding errors don't grow.
        sum = 0;
        for (let place = 0; place < width; place++) sum += last[place]!;
      }
    }
    this.#position = position;
    this.#sum = sum;
  }
}
