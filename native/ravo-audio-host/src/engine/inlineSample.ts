import type { SampleBuffer as InlineSample } from "@corvane/agent/audioEngine";
import { SIDECAR_ENGINE_MAX_SAMPLE_RATE, SIDECAR_ENGINE_MIN_SAMPLE_RATE } from "@corvane/agent/audioEngine";
import type { InstrumentSample } from "../sampler/samplerVoice.ts";

/** A sample that came with its command, in memory that all threads can play from. Null when there is no sound in it. */
export function inlineSample(buffer: InlineSample): InstrumentSample | null {
  const { id, channels, sampleRate, loopStartFrame, loopEndFrame } = buffer;
  const isPlayable = sampleRate >= SIDECAR_ENGINE_MIN_SAMPLE_RATE && sampleRate <= SIDECAR_ENGINE_MAX_SAMPLE_RATE;
  if (!isPlayable || !Array.isArray(channels)) return null;
  // Typed arrays, such as the page has, come out of JSON as records of numbered fields.
  const lists = channels.slice(0, 2).map((channel) => Object.values(channel ?? {}).map(Number));
  const frameCount = Math.min(...lists.map((samples) => samples.length));
  if (lists.length === 0 || frameCount === 0 || !lists.flat().every(Number.isFinite)) return null;
  return {
    id,
    sampleRate,
    frameCount,
    channels: lists.map((samples) => {
      const channel = new Float32Array(new SharedArrayBuffer(frameCount * Float32Array.BYTES_PER_ELEMENT));
      channel.set(samples.slice(0, frameCount));
      return channel;
    }),
    ...(typeof loopStartFrame === "number" && { loopStartFrame }),
    ...(typeof loopEndFrame === "number" && { loopEndFrame }),
  };
}
