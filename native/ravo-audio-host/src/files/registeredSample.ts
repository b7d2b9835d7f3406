import type { SampleAssetRegistration } from "@corvane/agent/audioEngine";
import type { SampleBuffer } from "../engine/parts.ts";
import type { InstrumentSample } from "../sampler/samplerVoice.ts";

/**
 * A file's sound, as its registration wants it to be played. That gives frame numbers at the sample rate that it names,
 * which may not be the file's.
 */
export function registeredSample(
  { channels, sampleRate, frameCount }: Omit<SampleBuffer, "id">,
  registration: SampleAssetRegistration,
): InstrumentSample {
  const { bufferId, loopStartFrame, loopEndFrame } = registration;
  const layerSampleRate = registration.sampleRate || sampleRate;
  const ownFrame = (frame: number) => Math.round((frame * sampleRate) / layerSampleRate);
  return {
    id: bufferId,
    channels,
    sampleRate,
    frameCount,
    layerSampleRate,
    ...(typeof loopStartFrame === "number" && { loopStartFrame: ownFrame(loopStartFrame) }),
    ...(typeof loopEndFrame === "number" && { loopEndFrame: ownFrame(loopEndFrame) }),
  };
}
