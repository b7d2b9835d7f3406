/*
 * Turns a PcmLayout into a source that reads its file block by block, so a long sound is never in
 * memory as a whole.
 */
import { open } from "node:fs/promises";
import { readBytes } from "./chunks.ts";
import type { PcmLayout } from "./pcmLayout.ts";
import type { SoundSource } from "./soundSource.ts";

const BLOCK_FRAMES = 1 << 16;

/** The sound of an uncompressed file. */
export function pcmSound(path: string, layout: PcmLayout): SoundSource {
  const { channels, sampleRate, frameCount, dataStart, sampleBytes, readSample } = layout;
  const frameBytes = channels * sampleBytes;
  return {
    channels,
    sampleRate,
    frameCount,
    async *blocks() {
      // Each run of blocks opens its own handle, which is closed even if the reader stops early.
      await using file = await open(path);
      for (let start = 0; start < frameCount; start += BLOCK_FRAMES) {
        const frames = Math.min(BLOCK_FRAMES, frameCount - start);
        const data = await readBytes(file, dataStart + start * frameBytes, frames * frameBytes);
        yield Array.from({ length: channels }, (_, channel) => {
          const block = new Float32Array(frames);
          for (let frame = 0; frame < frames; frame++) {
            // Channels are interleaved: in 16-bit stereo, frame 3 of the second channel is at byte
            // 3 * 4 + 2 = 14.
            block[frame] = readSample(data, frame * frameBytes + channel * sampleBytes);
          }
          return block;
        });
      }
    },
  };
}
