/** Turns a stretch of complex sound into its spectrum, in place. The length is a power of two. */
export class FourierTransform {
  readonly size: number;
  readonly #cosines: Float64Array;
  readonly #sines: Float64Array;
  readonly #order: Uint32Array;

  constructor(size: number) {
    this.size = size;
    this.#cosines = Float64Array.from({ length: size / 2 }, (_, index) => Math.cos((2 * Math.PI * index) / size));
    this.#sines = Float64Array.from({ length: size / 2 }, (_, index) => -Math.sin((2 * Math.PI * index) / size));
    this.#order = new Uint32Array(size);
    for (let index = 1; index < size; index++) {
      this.#order[index] = (this.#order[index >> 1]! >> 1) | (index & 1 ? size / 2 : 0);
    }
  }

  transform(real: Float64Array, imaginary: Float64Array): void {
    const { size } = this;
    const cosines = this.#cosines;
    const sines = this.#sines;
    for (let index = 0; index < size; index++) {
      const other = this.#order[index]!;
      if (other > index) {
        swap(real, index, other);
        swap(imaginary, index, other);
      }
    }
    for (let half = 1; half < size; half *= 2) {
      const stride = size / (2 * half);
      for (let start = 0; start < size; start += 2 * half) {
        for (let low = start, turn = 0; low < start + half; low++, turn += stride) {
          const high = low + half;
          const cosine = cosines[turn]!;
          const sine = sines[turn]!;
          const highReal = real[high]!;
          const highImaginary = imaginary[high]!;
          const turnedReal = highReal * cosine - highImaginary * sine;
          const turnedImaginary = highReal * sine + highImaginary * cosine;
          const lowReal = real[low]!;
          const lowImaginary = imaginary[low]!;
          real[high] = lowReal - turnedReal;
          imaginary[high] = lowImaginary - turnedImaginary;
          real[low] = lowReal + turnedReal;
          imaginary[low] = lowImaginary + turnedImaginary;
        }
      }
    }
  }
}

function swap(values: Float64Array, one: number, other: number) {
  const value = values[one]!;
  values[one] = values[other]!;
  values[other] = value;
}
