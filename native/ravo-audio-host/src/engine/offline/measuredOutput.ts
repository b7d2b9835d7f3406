/**
 * Sound goes through write, which mixes it down for mono, adds it to the running peak, power and
 * frame count and then hands it on, so the figures cover what has been written so far.
 */
type Write = (channels: readonly Float32Array[]) => void | Promise<void>;

/** Passes on sound in mono or stereo, and measures its length and its levels. */
export class MeasuredOutput {
  frameCount = 0;
  peak = 0;
  readonly #write: Write;
  readonly #channels: 1 | 2;
  #power = 0;

  constructor(write: Write, channels: 1 | 2) {
    this.#write = write;
    this.#channels = channels;
  }

  get rms(): number {
    // Before any sound, the divisor 1 gives a level of 0 instead of NaN.
    return Math.sqrt(this.#power / Math.max(1, this.frameCount * this.#channels));
  }

  async write([left, right]: readonly Float32Array[]): Promise<void> {
    if (left.length === 0) return;
    const sound = this.#channels === 1 ? [left.map((sample, frame) => (sample + right[frame]) / 2)] : [left, right];
    for (const channel of sound) {
      for (const sample of channel) {
        this.peak = Math.max(this.peak, Math.abs(sample));
        this.#power += sample * sample;
      }
    }
    this.frameCount += left.length;
    await this.#write(sound);
  }
}
