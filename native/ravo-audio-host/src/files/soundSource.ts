/** A recording that is read in blocks, so that even a long one needs little memory. */
export interface SoundSource {
  /** The number of recorded channels; it may be more than two. */
  readonly channels: number;
  readonly sampleRate: number;
  readonly frameCount: number;
  /** The file announces more sound than it holds. */
  readonly isCutOff?: boolean | undefined;
  /** Reads from the start. Each block has one list of samples for each channel, which the reader may change. */
  readonly blocks: () => AsyncIterable<Float32Array[]>;
}

export async function* firstSeconds(
  { sampleRate, blocks }: SoundSource,
  seconds: number,
): AsyncGenerator<Float32Array[]> {
  let framesLeft = Math.max(1, Math.floor(seconds * sampleRate));
  for await (const block of blocks()) {
    const taken = block.map((channel) => channel.subarray(0, framesLeft));
    framesLeft -= taken[0].length;
    yield taken;
    if (framesLeft === 0) return;
  }
}

export function joined(parts: Float32Array[]): Float32Array {
  const whole = new Float32Array(parts.reduce((length, part) => length + part.length, 0));
  let start = 0;
  for (const part of parts) {
    whole.set(part, start);
    start += part.length;
  }
  return whole;
}
