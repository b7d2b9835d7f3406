import { FourierTransform } from "../dsp/fourierTransform.ts";

/**
 * Cuts the sound into overlapping windows and passes on the power spectrum of each, both channels together. Where
 * windows overlap by half, the powers add up to the energy of the sound.
 */
export class SpectrumStream {
  readonly #hop: number;
  readonly #transform: FourierTransform;
  readonly #window: Float64Array;
  readonly #left: Float32Array;
  readonly #right: Float32Array;
  readonly #real: Float64Array;
  readonly #imaginary: Float64Array;
  readonly #powers: Float64Array;
  readonly #onSpectrum: (powers: Float64Array) => void;
  #filled: number;

  /** `size` is the length of a window, a power of two; `hop` the distance from the start of one to the next. */
  constructor(size: number, hop: number, onSpectrum: (powers: Float64Array) => void) {
    this.#hop = hop;
    this.#transform = new FourierTransform(size);
    this.#window = Float64Array.from({ length: size }, (_, frame) => Math.sin((Math.PI * (frame + 0.5)) / size));
    this.#left = new Float32Array(size);
    this.#right = new Float32Array(size);
    this.#real = new Float64Array(size);
    this.#imaginary = new Float64Array(size);
    this.#powers = new Float64Array(size / 2 + 1);
    this.#onSpectrum = onSpectrum;
    this.#filled = size - hop;
  }

  write(left: Float32Array, right: Float32Array, from: number, to: number): void {
    const size = this.#left.length;
    for (let start = from; start < to; ) {
      const frames = Math.min(to - start, size - this.#filled);
      this.#left.set(left.subarray(start, start + frames), this.#filled);
      this.#right.set(right.subarray(start, start + frames), this.#filled);
      this.#filled += frames;
      start += frames;
      if (this.#filled === size) this.#endWindow();
    }
  }

  /** Adds silence until the last sample has been in all its windows. */
  finish(): void {
    const size = this.#left.length;
    const silence = new Float32Array(size - this.#hop + (size - this.#filled));
    this.write(silence, silence, 0, silence.length);
  }

  #endWindow() {
    // A silent window needs no transform, and most tracks are silent for much of a song.
    if (this.#left.some(isSound) || this.#right.some(isSound)) this.#measure();
    else this.#powers.fill(0);
    this.#onSpectrum(this.#powers);
    this.#left.copyWithin(0, this.#hop);
    this.#right.copyWithin(0, this.#hop);
    this.#filled -= this.#hop;
  }

  #measure() {
    const left = this.#left;
    const right = this.#right;
    const real = this.#real;
    const imaginary = this.#imaginary;
    const powers = this.#powers;
    const window = this.#window;
    const size = window.length;
    for (let frame = 0; frame < size; frame++) {
      real[frame] = left[frame] * window[frame];
      imaginary[frame] = right[frame] * window[frame];
    }
    this.#transform.transform(real, imaginary);
    // The channels share one transform, as its real and its imaginary input.
    powers[0] = real[0] ** 2 + imaginary[0] ** 2;
    for (let bin = 1, mirror = size - 1; bin < powers.length; bin++, mirror--) {
      const positive = real[bin] * real[bin] + imaginary[bin] * imaginary[bin];
      const negative = real[mirror] * real[mirror] + imaginary[mirror] * imaginary[mirror];
      powers[bin] = (positive + negative) / 2;
    }
  }
}

function isSound(sample: number): boolean {
  return sample !== 0;
}
