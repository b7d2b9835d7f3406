/** Turns a stretch of complex sound into its spectrum, in place. The length is a power of two. */
export class FourierTransform {
  readonly size: number;
  /** The place that each number comes from before it is transformed. */
  readonly order: Uint32Array;
  /** Of each stage, how it turns the numbers that it joins: three cosines and sines for each. */
  readonly #turns: readonly Float64Array[];

  constructor(size: number) {
    this.size = size;
    this.order = new Uint32Array(size);
    for (let index = 1; index < size; index++) {
      this.order[index] = (this.order[index >> 1]! >> 1) | (index & 1 ? size / 2 : 0);
    }
    const turns: Float64Array[] = [];
    for (let joined = firstJoined(size); joined < size; joined *= 4) turns.push(turnsOf(joined));
    this.#turns = turns;
  }

  transform(real: Float64Array, imaginary: Float64Array): void {
    for (let index = 0; index < this.size; index++) {
      const other = this.order[index]!;
      if (other > index) {
        swap(real, index, other);
        swap(imaginary, index, other);
      }
    }
    this.transformOrdered(real, imaginary);
  }

  /** Saves a third of the time where the numbers are copied anyway, and can be put into `order` by that. */
  transformOrdered(real: Float64Array, imaginary: Float64Array): void {
    if (firstJoined(this.size) === 2) joinPairs(real, imaginary, this.size);
    for (const turns of this.#turns) joinFours(real, imaginary, turns, this.size);
  }
}

/** Four parts are joined at a time, so lengths that are no power of four begin with pairs. */
const firstJoined = (size: number): number => (Math.log2(size) % 2 === 0 ? 1 : 2);

function turnsOf(length: number): Float64Array {
  const turns = new Float64Array(6 * length);
  for (let index = 0; index < length; index++) {
    for (const [place, factor] of [2, 1, 3].entries()) {
      const angle = (2 * Math.PI * factor * index) / (4 * length);
      turns[6 * index + 2 * place] = Math.cos(angle);
      turns[6 * index + 2 * place + 1] = -Math.sin(angle);
    }
  }
  return turns;
}

function joinPairs(real: Float64Array, imaginary: Float64Array, size: number): void {
  for (let first = 0; first < size; first += 2) {
    const second = first + 1;
    const [secondReal, secondImaginary] = [real[second]!, imaginary[second]!];
    real[second] = real[first]! - secondReal;
    imaginary[second] = imaginary[first]! - secondImaginary;
    real[first]! += secondReal;
    imaginary[first]! += secondImaginary;
  }
}

/** Each of the four parts, a to d, is a quarter as long as what `turns` is for. */
function joinFours(real: Float64Array, imaginary: Float64Array, turns: Float64Array, size: number): void {
  const length = turns.length / 6;
  for (let start = 0; start < size; start += 4 * length) {
    for (let a = start, turn = 0; a < start + length; a++, turn += 6) {
      const b = a + length;
      const c = b + length;
      const d = c + length;
      const bReal = real[b]! * turns[turn]! - imaginary[b]! * turns[turn + 1]!;
      const bImaginary = real[b]! * turns[turn + 1]! + imaginary[b]! * turns[turn]!;
      const cReal = real[c]! * turns[turn + 2]! - imaginary[c]! * turns[turn + 3]!;
      const cImaginary = real[c]! * turns[turn + 3]! + imaginary[c]! * turns[turn + 2]!;
      const dReal = real[d]! * turns[turn + 4]! - imaginary[d]! * turns[turn + 5]!;
      const dImaginary = real[d]! * turns[turn + 5]! + imaginary[d]! * turns[turn + 4]!;
      const sumReal = real[a]! + bReal;
      const sumImaginary = imaginary[a]! + bImaginary;
      const differenceReal = real[a]! - bReal;
      const differenceImaginary = imaginary[a]! - bImaginary;
      real[a] = sumReal + (cReal + dReal);
      imaginary[a] = sumImaginary + (cImaginary + dImaginary);
      real[b] = differenceReal + (cImaginary - dImaginary);
      imaginary[b] = differenceImaginary - (cReal - dReal);
      real[c] = sumReal - (cReal + dReal);
      imaginary[c] = sumImaginary - (cImaginary + dImaginary);
      real[d] = differenceReal - (cImaginary - dImaginary);
      imaginary[d] = differenceImaginary + (cReal - dReal);
    }
  }
}

function swap(values: Float64Array, one: number, other: number) {
  const value = values[one]!;
  values[one] = values[other]!;
  values[other] = value;
}
