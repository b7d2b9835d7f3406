import { totalmem } from "node:os";
import { toStereo } from "./mixDown.ts";
import { SoundFileError } from "./soundFileError.ts";

/** The part of the machine's memory that decoded sound may fill. */
export const MAX_SAMPLE_BYTES = 0.4 * totalmem();

export interface LoadLimits {
  signal?: AbortSignal;
  maxBytes?: number;
}

/** Gathers blocks in memory that all threads share, mixed down to two channels at most. */
export async function sharedChannels(
  blocks: AsyncIterable<Float32Array[]>,
  channelCount: number,
  frameCount: number,
  { signal, maxBytes = MAX_SAMPLE_BYTES }: LoadLimits = {},
): Promise<Float32Array[]> {
  const bytes = frameCount * Float32Array.BYTES_PER_ELEMENT;
  const length = Math.min(channelCount, 2);
  if (length * bytes > maxBytes) {
    throw new SoundFileError("sample_buffer_capacity", "The sound needs more memory than there is for it.");
  }
  const channels = Array.from({ length }, () => new Float32Array(new SharedArrayBuffer(bytes)));
  let start = 0;
  for await (const block of blocks) {
    signal?.throwIfAborted();
    const stereo = toStereo(block);
    for (const [index, channel] of channels.entries()) channel.set(stereo[index], start);
    start += block[0].length;
  }
  return channels;
}
