import { AUDIO_ENGINE_ABI_VERSION, type AudioEngineConfig } from "@corvane/agent";

/** Live and offline engines differ only in what they override. */
export function buildAudioEngineConfig(
  sampleRate: number,
  overrides: Partial<Omit<AudioEngineConfig, "version">> = {},
): AudioEngineConfig {
  return {
    version: AUDIO_ENGINE_ABI_VERSION,
    sampleRate,
    blockSize: 128,
    maxTracks: 0,
    maxBuses: 4,
    maxEffectsPerTrack: 8,
    maxVoices: 256,
    maxSynthVoices: 128,
    ...overrides,
  };
}
