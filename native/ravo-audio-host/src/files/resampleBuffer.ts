/*
 * Converts a sound that is already in memory by sending it through `resample` as a single block
 * and gathering the result in shared memory, with its length and loop points scaled by one ratio.
 */
import type { SampleBuffer } from "../engine/parts.ts";
import { resample } from "./resample.ts";
import { sharedChannels } from "./sharedChannels.ts";

/** The same sound at another rate, its loop in the same place. */
export async function resampleBuffer(buffer: SampleBuffer, sampleRate: number): Promise<SampleBuffer> {
  const scaled = (frame: number) => Math.round((frame * sampleRate) / buffer.sampleRate);
  // A very short sound could round to nothing, but `resample` yields at least one frame.
  const frameCount = Math.max(1, scaled(buffer.frameCount));
  async function* whole() {
    yield [...buffer.channels];
  }
  const blocks = resample(whole(), buffer.sampleRate, sampleRate);
  const { loopStartFrame, loopEndFrame } = buffer;
  return {
    ...buffer,
    channels: await sharedChannels(blocks, buffer.channels.length, frameCount),
    sampleRate,
    frameCount,
    ...(loopStartFrame !== undefined && { loopStartFrame: scaled(loopStartFrame) }),
    ...(loopEndFrame !== undefined && { loopEndFrame: scaled(loopEndFrame) }),
  };
}
