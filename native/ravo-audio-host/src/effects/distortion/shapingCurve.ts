// The curve is tabulated for inputs up to this and flat beyond, where even the softest has all but arrived.
const REACH = 32;
const STEPS_PER_UNIT = 64;
const LAST = 2 * REACH * STEPS_PER_UNIT;

/** The transfer curve of a distortion, as straight lines between the entries of a table. */
export class ShapingCurve {
  readonly #values = new Float64Array(LAST + 1);
  /** The area under the curve, up to each entry. */
  readonly #areas = new Float64Array(LAST + 1);

  constructor(curve: (input: number) => number) {
    const values = this.#values;
    for (let index = 0; index <= LAST; index++) values[index] = curve(index / STEPS_PER_UNIT - REACH);
    for (let index = 0; index < LAST; index++) {
      this.#areas[index + 1] = this.#areas[index]! + (values[index]! + values[index + 1]!) / (2 * STEPS_PER_UNIT);
    }
  }

  value(input: number): number {
    const place = (input + REACH) * STEPS_PER_UNIT;
    if (place <= 0) return this.#values[0]!;
    if (place >= LAST) return this.#values[LAST]!;
    const index = place | 0;
    const value = this.#values[index]!;
    return value + (this.#values[index + 1]! - value) * (place - index);
  }

  /** The integral of `value`, exactly. */
  area(input: number): number {
    const place = (input + REACH) * STEPS_PER_UNIT;
    if (place <= 0) return this.#values[0]! * (input + REACH);
    if (place >= LAST) return this.#areas[LAST]! + this.#values[LAST]! * (input - REACH);
    const index = place | 0;
    const value = this.#values[index]!;
    const part = place - index;
    const rise = this.#values[index + 1]! - value;
    return this.#areas[index]! + (part * (value + (rise * part) / 2)) / STEPS_PER_UNIT;
  }
}
