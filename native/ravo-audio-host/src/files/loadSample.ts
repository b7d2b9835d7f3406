import type { SampleAssetRegistration } from "@corvane/agent/audioEngine";
import type { SampleBuffer } from "../engine/parts.ts";
import type { InstrumentSample } from "../sampler/samplerVoice.ts";
import { registeredSample } from "./registeredSample.ts";
import { type LoadLimits, MAX_SAMPLE_BYTES, sharedChannels } from "./sharedChannels.ts";
import { openSoundFile } from "./soundFile.ts";

/** Several previews are loaded at once, beside all that the song plays. This is enough for 90 minutes in stereo. */
const MAX_PREVIEW_BYTES = Math.min(2 ** 31, MAX_SAMPLE_BYTES);

export async function loadRegisteredSample(
  registration: SampleAssetRegistration,
  signal?: AbortSignal,
): Promise<InstrumentSample> {
  const { bufferId, absolutePath } = registration;
  return registeredSample(await loadSampleBuffer(bufferId, absolutePath, { signal }), registration);
}

export function loadPreview(path: string): Promise<SampleBuffer> {
  return loadSampleBuffer(0, path, { maxBytes: MAX_PREVIEW_BYTES });
}

/** Reads a whole file, at its own sample rate. */
export async function loadSampleBuffer(id: number, path: string, limits?: LoadLimits): Promise<SampleBuffer> {
  const { channels, sampleRate, frameCount, blocks } = await openSoundFile(path);
  return { id, channels: await sharedChannels(blocks(), channels, frameCount, limits), sampleRate, frameCount };
}
