type Write = (channels: readonly Float32Array[]) => void | Promise<void>;

/** Far below what a recording of 16 bits can hold. */
const QUIET = 1e-5;

/** How many frames there are up to the last one that could be heard. */
export function loudFrames(channels: readonly Float32Array[]): number {
  return 1 + Math.max(...channels.map((channel) => channel.findLastIndex((sample) => Math.abs(sample) > QUIET)));
}

/**
 * Passes sound on, but holds quiet sound back until something louder follows. So a tail ends where it can't be heard
 * any more.
 */
export class QuietEnd {
  readonly #write: Write;
  #kept: (readonly Float32Array[])[] = [];

  constructor(write: Write) {
    this.#write = write;
  }

  async write(channels: readonly Float32Array[]): Promise<void> {
    const loud = loudFrames(channels);
    if (loud > 0) {
      await this.flush();
      await this.#write(channels.map((channel) => channel.subarray(0, loud)));
    }
    this.#kept.push(channels.map((channel) => channel.subarray(loud)));
  }

  async flush(): Promise<void> {
    const kept = this.#kept;
    this.#kept = [];
    for (const channels of kept) await this.#write(channels);
  }
}
