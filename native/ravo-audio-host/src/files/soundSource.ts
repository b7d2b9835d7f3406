/** Recorded sound that comes in blocks, so that even a long one needs little memory. */
export interface SoundSource {
  /** As many as were recorded. */
  readonly channels: number;
  readonly sampleRate: number;
  readonly frameCount: number;
  /** From the start, one list of samples for each channel. Whoever gets them may change them. */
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
