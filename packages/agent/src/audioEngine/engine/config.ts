/*
 * Holds the engine's limits and checks a configuration against them in two stages. The shape test
 * takes an unknown value and asks for the exact ABI version and for finite numbers that are
 * positive or at least not negative. The validator runs it first, then compares field by field
 * with the limits and hands back the same object. The check of the configure command uses the
 * shape test alone, so a value that passes there may still be above a limit.
 */
import { isRecord } from "@corvane/sound-catalog";
import { AUDIO_ENGINE_ABI_VERSION } from "../host/version.ts";
import { isFiniteNumber } from "../values.ts";

/** Assumed for building plans while no device rate is configured. */
export const SIDECAR_DEFAULT_SAMPLE_RATE = 48000;

export const SIDECAR_ENGINE_MIN_SAMPLE_RATE = 8000;
export const SIDECAR_ENGINE_MAX_SAMPLE_RATE = 192000;
export const SIDECAR_ENGINE_MIN_BLOCK_SIZE = 1;
export const SIDECAR_ENGINE_MAX_BLOCK_SIZE = 4096;
export const SIDECAR_ENGINE_MAX_TRACKS = 256;
export const SIDECAR_ENGINE_MAX_BUSES = 64;
export const SIDECAR_ENGINE_MAX_EFFECTS_PER_TRACK = 32;
export const SIDECAR_ENGINE_MAX_VOICES = 1024;
export const SIDECAR_ENGINE_MAX_SYNTH_VOICES = 512;

export interface AudioEngineConfig {
  version: typeof AUDIO_ENGINE_ABI_VERSION;
  sampleRate: number;
  blockSize: number;
  /** Offline work sends 0, which doesn't mean "no tracks": the plan says how many there are. */
  maxTracks: number;
  maxBuses: number;
  maxEffectsPerTrack: number;
  maxVoices: number;
  /**
   * May be left out, but null fails the shape test.
   */
  maxSynthVoices?: number;
}

/** The configuration, or an error that names the first limit it breaks. */
export function validateAudioEngineConfig(value: unknown): AudioEngineConfig {
  // Has to come before the limits: they compare with < and >, which are both false for NaN, so a
  // NaN would slip through them.
  if (!isAudioEngineConfig(value)) throw new Error("Invalid AudioEngineConfig shape or ABI version");
  assertBetween(value, "sampleRate", SIDECAR_ENGINE_MIN_SAMPLE_RATE, SIDECAR_ENGINE_MAX_SAMPLE_RATE);
  assertBetween(value, "blockSize", SIDECAR_ENGINE_MIN_BLOCK_SIZE, SIDECAR_ENGINE_MAX_BLOCK_SIZE);
  assertAtMost(value, "maxTracks", SIDECAR_ENGINE_MAX_TRACKS);
  assertAtMost(value, "maxBuses", SIDECAR_ENGINE_MAX_BUSES);
  assertAtMost(value, "maxEffectsPerTrack", SIDECAR_ENGINE_MAX_EFFECTS_PER_TRACK);
  assertAtMost(value, "maxVoices", SIDECAR_ENGINE_MAX_VOICES);
  assertAtMost(value, "maxSynthVoices", SIDECAR_ENGINE_MAX_SYNTH_VOICES);
  return value;
}

/** The shape alone, without the engine's limits. */
export function isAudioEngineConfig(value: unknown): value is AudioEngineConfig {
  return (
    isRecord(value) &&
    value.version === AUDIO_ENGINE_ABI_VERSION &&
    isPositive(value.sampleRate) &&
    isPositive(value.blockSize) &&
    isNotNegative(value.maxTracks) &&
    isNotNegative(value.maxBuses) &&
    isNotNegative(value.maxEffectsPerTrack) &&
    isPositive(value.maxVoices) &&
    (value.maxSynthVoices === undefined || isNotNegative(value.maxSynthVoices))
  );
}

const isPositive = (value: unknown) => isFiniteNumber(value) && value > 0;
const isNotNegative = (value: unknown) => isFiniteNumber(value) && value >= 0;

function assertBetween(config: AudioEngineConfig, field: "sampleRate" | "blockSize", min: number, max: number) {
  if (config[field] < min || config[field] > max) throw new Error(`${field} must be between ${min} and ${max}`);
}

function assertAtMost(config: AudioEngineConfig, field: keyof AudioEngineConfig, max: number) {
  // A missing maxSynthVoices counts as 0 and passes. The limit itself is still allowed: 256 tracks
  // pass, 257 throw.
  if ((config[field] ?? 0) > max) throw new Error(`${field} must be <= ${max}`);
}
