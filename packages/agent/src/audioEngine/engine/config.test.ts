/*
 * Lays a few changed fields over one valid configuration and checks what the validator makes of
 * it. An accepted value must come back as the same object; a refused one must throw the message of
 * the stage that stops it, shape before limits.
 */
import { expect, it } from "vitest";
import { validateAudioEngineConfig } from "./config.ts";

const config = {
  version: 4,
  sampleRate: 48000,
  blockSize: 128,
  maxTracks: 256,
  maxBuses: 4,
  maxEffectsPerTrack: 8,
  maxVoices: 256,
};

it.each([[{}], [{ blockSize: 127.5 }], [{ maxTracks: 0 }], [{ maxSynthVoices: 512 }]])(
  "accepts a configuration with %j",
  (fields) => {
    const value = { ...config, ...fields };
    expect(validateAudioEngineConfig(value)).toBe(value);
  },
);

const SHAPE = "Invalid AudioEngineConfig shape or ABI version";

// The row with sampleRate 7999 and blockSize 5000 breaks two limits and expects the sampleRate
// message, as that limit is checked first.
it.each([
  [{ version: 3 }, SHAPE],
  [{ sampleRate: 0 }, SHAPE],
  [{ sampleRate: Number.NaN }, SHAPE],
  [{ maxVoices: 0 }, SHAPE],
  [{ maxSynthVoices: null }, SHAPE],
  [{ sampleRate: 7999, blockSize: 5000 }, "sampleRate must be between 8000 and 192000"],
  [{ blockSize: 0.5 }, "blockSize must be between 1 and 4096"],
  [{ maxTracks: 257 }, "maxTracks must be <= 256"],
  [{ maxBuses: 65 }, "maxBuses must be <= 64"],
  [{ maxEffectsPerTrack: 33 }, "maxEffectsPerTrack must be <= 32"],
  [{ maxVoices: 1025 }, "maxVoices must be <= 1024"],
  [{ maxSynthVoices: 513 }, "maxSynthVoices must be <= 512"],
])("refuses a configuration with %j", (fields, message) => {
  expect(() => validateAudioEngineConfig({ ...config, ...fields })).toThrow(message);
});
