import { FourierTransform } from "../../dsp/fourierTransform.ts";
import { powerOfTwoFrom } from "../../dsp/powerOfTwo.ts";

const BINS = 128;
const LOWEST_HZ = 40;
const HIGHEST_HZ = 20000;
const FLOOR_DB = -120;

/** Enough to tell low tones apart. */
const WINDOW_SECONDS = 0.08;

/**
 * Keeps the latest sound that has left an effect, and calculates its spectrum on request. An engine needs only as many
 * taps as effects are displayed at a time, and hands them from track to track.
 */
export class SpectrumTap {
  readonly #left: Float32Array;
  readonly #right: Float32Array;
  readonly #real: Float64Array;
  readonly #imaginary: Float64Array;
  readonly #window: Float64Array;
  readonly #transform: FourierTransform;
  readonly #edges: Float64Array;
  readonly #bins = new Float32Array(BINS).fill(FLOOR_DB);
  #position = 0;
  #hasNews = false;

  constructor(sampleRate: number) {
    const size = powerOfTwoFrom(WINDOW_SECONDS * sampleRate);
    this.#left = new Float32Array(size);
    this.#right = new Float32Array(size);
    this.#real = new Float64Array(size);
    this.#imaginary = new Float64Array(size);
    this.#transform = new FourierTransform(size);
    // Scaled so that a sine of full scale has 0 dB.
    this.#window = Float64Array.from({ length: size }, (_, frame) => {
      return (2 - 2 * Math.cos((2 * Math.PI * frame) / size)) / size;
    });
    // Each bin reaches half way to its neighbours.
    const ratio = HIGHEST_HZ / LOWEST_HZ;
    this.#edges = Float64Array.from({ length: BINS + 1 }, (_, edge) => {
      return (LOWEST_HZ * ratio ** ((edge - 0.5) / (BINS - 1)) * size) / sampleRate;
    });
  }

  write(left: Float32Array, right: Float32Array, from: number, to: number): void {
    const mask = this.#left.length - 1;
    let position = this.#position;
    for (let frame = from; frame < to; frame++) {
      this.#left[position] = left[frame]!;
      this.#right[position] = right[frame]!;
      position = (position + 1) & mask;
    }
    this.#position = position;
    this.#hasNews = true;
  }

  /**
   * The spectrum as 128 levels in dB, evenly spread over the octaves from 40 Hz to 20 kHz. Where a level has fallen
   * since the last call, `decay` is how much of the difference stays. The next call overwrites the result.
   */
  read(decay = 0): Float32Array {
    // Without new sound, the effect is at rest and silent.
    if (!this.#hasNews) this.clear();
    this.#hasNews = false;
    this.#measure();
    const bins = this.#bins;
    for (let bin = 0; bin < BINS; bin++) {
      const power = this.#powerBetween(this.#edges[bin]!, this.#edges[bin + 1]!);
      const level = Math.max(FLOOR_DB, 10 * Math.log10(power));
      bins[bin] = Math.max(level, level + decay * (bins[bin]! - level));
    }
    return bins;
  }

  clear(): void {
    this.#left.fill(0);
    this.#right.fill(0);
  }

  #measure() {
    const { length } = this.#left;
    for (let frame = 0; frame < length; frame++) {
      const place = (this.#position + frame) & (length - 1);
      this.#real[frame] = this.#left[place]! * this.#window[frame]!;
      this.#imaginary[frame] = this.#right[place]! * this.#window[frame]!;
    }
    this.#transform.transform(this.#real, this.#imaginary);
  }

  /** The highest power in a range; in one between two lines of the transform, a value interpolated between them. */
  #powerBetween(lowEdge: number, highEdge: number): number {
    const first = Math.ceil(lowEdge);
    const last = Math.min(Math.floor(highEdge), this.#left.length / 2);
    if (first > this.#left.length / 2) return 0;
    if (first > last) {
      const part = (lowEdge + highEdge) / 2 - last;
      return this.#power(last) * (1 - part) + this.#power(first) * part;
    }
    let highest = 0;
    for (let line = first; line <= last; line++) highest = Math.max(highest, this.#power(line));
    return highest;
  }

  /** The mean of both channels, which share one transform: the left is its real, the right its imaginary input. */
  #power(line: number): number {
    const mirror = (this.#left.length - line) & (this.#left.length - 1);
    const positive = this.#real[line]! ** 2 + this.#imaginary[line]! ** 2;
    const negative = this.#real[mirror]! ** 2 + this.#imaginary[mirror]! ** 2;
    return (positive + negative) / 4;
  }
}
