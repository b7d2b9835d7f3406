import { toStereo } from "./mixDown.ts";
import { SoundFileError } from "./soundFileError.ts";

/** The most memory for one sample, which is enough for 90 minutes in stereo. */
const MAX_BYTES = 2 ** 31;

/** Gathers blocks in memory that all threads share, mixed down to two channels at most. */
export async function sharedChannels(
  blocks: AsyncIterable<Float32Array[]>,
  channelCount: number,
  frameCount: number,
  signal?: AbortSignal,
): Promise<Float32Array[]> {
  const bytes = frameCount * Float32Array.BYTES_PER_ELEMENT;
  const length = Math.min(channelCount, 2);
  if (length * bytes > MAX_BYTES) throw new SoundFileError("too_large", "The sound is too long.");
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
