import { FourierTransform } from "../dsp/fourierTransform.ts";

interface Workspace {
  readonly transform: FourierTransform;
  /** In the order of the transform. */
  readonly window: Float64Array;
  readonly real: Float64Array;
  readonly imaginary: Float64Array;
  readonly powers: Float64Array;
}

/** By the length of a window. All streams work in the same memory, which so stays in the processor's cache. */
const workspaces = new Map<number, Workspace>();

/**
 * Cuts the sound into overlapping windows and passes on the power spectrum of each, both channels together. Where
 * windows overlap by half, the powers add up to the energy of the sound.
 */
export class SpectrumStream {
  readonly #hop: number;
  readonly #workspace: Workspace;
  readonly #left: Float32Array;
  readonly #right: Float32Array;
  readonly #onSpectrum: (powers: Float64Array) => void;
  #filled: number;

  /** `size` is the length of a window, a power of two; `hop` the distance from the start of one to the next. */
  constructor(size: number, hop: number, onSpectrum: (powers: Float64Array) => void) {
    this.#hop = hop;
    this.#workspace = workspaceFor(size);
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
    const { powers } = this.#workspace;
    // A silent window needs no transform, and most tracks are silent for much of a song.
    if (this.#left.some(isSound) || this.#right.some(isSound)) measure(this.#left, this.#right, this.#workspace);
    else powers.fill(0);
    this.#onSpectrum(powers);
    this.#left.copyWithin(0, this.#hop);
    this.#right.copyWithin(0, this.#hop);
    this.#filled -= this.#hop;
  }
}

function workspaceFor(size: number): Workspace {
  const known = workspaces.get(size);
  if (known) return known;
  const transform = new FourierTransform(size);
  const workspace = {
    transform,
    window: Float64Array.from(transform.order, (frame) => Math.sin((Math.PI * (frame + 0.5)) / size)),
    real: new Float64Array(size),
    imaginary: new Float64Array(size),
    powers: new Float64Array(size / 2 + 1),
  };
  workspaces.set(size, workspace);
  return workspace;
}

function measure(left: Float32Array, right: Float32Array, workspace: Workspace): void {
  const { transform, window, real, imaginary, powers } = workspace;
  const { order, size } = transform;
  for (let place = 0; place < size; place++) {
    const frame = order[place];
    real[place] = left[frame] * window[place];
    imaginary[place] = right[frame] * window[place];
  }
  transform.transformOrdered(real, imaginary);
  // The channels share one transform, as its real and its imaginary input.
  powers[0] = real[0] ** 2 + imaginary[0] ** 2;
  for (let bin = 1, mirror = size - 1; bin < powers.length; bin++, mirror--) {
    const positive = real[bin] * real[bin] + imaginary[bin] * imaginary[bin];
    const negative = real[mirror] * real[mirror] + imaginary[mirror] * imaginary[mirror];
    powers[bin] = (positive + negative) / 2;
  }
}

function isSound(sample: number): boolean {
  return sample !== 0;
}
