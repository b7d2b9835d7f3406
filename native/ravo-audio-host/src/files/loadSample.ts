import type { SampleAssetRegistration } from "@corvane/agent/audioEngine";
import type { SampleBuffer } from "../engine/parts.ts";
import type { InstrumentSample } from "../sampler/samplerVoice.ts";
import { sharedChannels } from "./sharedChannels.ts";
import { openSoundFile } from "./soundFile.ts";

/**
 * Reads a registered sample. The registration gives frame numbers at the sample rate that it names, which may not be
 * the file's.
 */
export async function loadRegisteredSample(
  registration: SampleAssetRegistration,
  signal?: AbortSignal,
): Promise<InstrumentSample> {
  const { bufferId, absolutePath, loopStartFrame, loopEndFrame } = registration;
  const buffer = await loadSampleBuffer(bufferId, absolutePath, signal);
  const layerSampleRate = registration.sampleRate || buffer.sampleRate;
  const ownFrame = (frame: number) => Math.round((frame * buffer.sampleRate) / layerSampleRate);
  return {
    ...buffer,
    layerSampleRate,
    ...(typeof loopStartFrame === "number" && { loopStartFrame: ownFrame(loopStartFrame) }),
    ...(typeof loopEndFrame === "number" && { loopEndFrame: ownFrame(loopEndFrame) }),
  };
}

/** Reads a whole file, at its own sample rate. */
export async function loadSampleBuffer(id: number, path: string, signal?: AbortSignal): Promise<SampleBuffer> {
  const { channels, sampleRate, frameCount, blocks } = await openSoundFile(path);
  return { id, channels: await sharedChannels(blocks(), channels, frameCount, signal), sampleRate, frameCount };
}
