import { WindowSpectrum } from "../dsp/windowSpectrum.ts";

/** By the length of a window. All streams work in the same memory, which so stays in the processor's cache. */
const spectra = new Map<number, WindowSpectrum>();

/**
 * Cuts the sound into overlapping windows and passes on the power spectrum of each, both channels together. Where
 * windows overlap by half, the powers add up to the energy of the sound.
 */
export class SpectrumStream {
  readonly #hop: number;
  readonly #spectrum: WindowSpectrum;
  readonly #left: Float32Array;
  readonly #right: Float32Array;
  readonly #onSpectrum: (powers: Float64Array) => void;
  #filled: number;

  /** `size` is the length of a window, a power of two; `hop` the distance from the start of one to the next. */
  constructor(size: number, hop: number, onSpectrum: (powers: Float64Array) => void) {
    this.#hop = hop;
    this.#spectrum = spectrumFor(size);
    this.#left = new Float32Array(size);
    this.#right = new Float32Array(size);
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
    const { powers } = this.#spectrum;
    // A silent window needs no transform, and most tracks are silent for much of a song.
    if (this.#left.some(isSound) || this.#right.some(isSound)) this.#spectrum.measure(this.#left, this.#right);
    else powers.fill(0);
    this.#onSpectrum(powers);
    this.#left.copyWithin(0, this.#hop);
    this.#right.copyWithin(0, this.#hop);
    this.#filled -= this.#hop;
  }
}

function spectrumFor(size: number): WindowSpectrum {
  const spectrum = spectra.get(size) ?? new WindowSpectrum(size);
  spectra.set(size, spectrum);
  return spectrum;
}

function isSound(sample: number): boolean {
  return sample !== 0;
}
