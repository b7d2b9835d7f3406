/*
 * Reads audio device preferences from untyped values in two ways. Stored records are repaired: a
 * wrong field falls back by itself and the result is complete. Changes are checked: the result
 * holds only the fields that were named, and a wrong buffer size, rate or offset throws. Both ways
 * share the helpers for ids, limits and allowed values, so they agree on what is valid.
 */
import { clampNumber, isRecord } from "@corvane/sound-catalog";
import { isFiniteNumber, isOneOf } from "../values.ts";

/**
 * These sizes, like the sample rates below, are written out again in the patch parser's error
 * messages; change both together.
 */
const AUDIO_IO_BUFFER_FRAMES = [128, 256, 512] as const;
export type AudioIoBufferFrames = (typeof AUDIO_IO_BUFFER_FRAMES)[number];
export const DEFAULT_AUDIO_IO_BUFFER_FRAMES: AudioIoBufferFrames = 256;

export const AUDIO_IO_SAMPLE_RATES = [44100, 48000, 88200, 96000] as const;
type AudioIoSampleRate = (typeof AUDIO_IO_SAMPLE_RATES)[number];

export const MAX_RECORDING_OFFSET_MS = 1000;

/** Which devices are opened, and how. */
export interface AudioIoPreferences {
  /** Null is the system's default device. */
  outputDeviceId: string | null;
  inputDeviceId: string | null;
  /** How far a recording is moved to make up for the input's latency. */
  recordingOffsetMs: number;
  bufferFrames: AudioIoBufferFrames;
  /** Null leaves the choice to the host. */
  sampleRate: AudioIoSampleRate | null;
}

export const DEFAULT_AUDIO_IO_PREFERENCES: Readonly<AudioIoPreferences> = Object.freeze({
  outputDeviceId: null,
  inputDeviceId: null,
  recordingOffsetMs: 0,
  bufferFrames: DEFAULT_AUDIO_IO_BUFFER_FRAMES,
  sampleRate: null,
});

/** A complete record from whatever was stored. */
export function resolveAudioIoPreferences(stored: unknown): AudioIoPreferences {
  // The defaults are frozen and shared, so the spread gives the caller a copy that can be changed.
  if (!isRecord(stored)) return { ...DEFAULT_AUDIO_IO_PREFERENCES };
  const { outputDeviceId, inputDeviceId, recordingOffsetMs, bufferFrames, sampleRate } = stored;
  return {
    outputDeviceId: deviceIdOf(outputDeviceId),
    inputDeviceId: deviceIdOf(inputDeviceId),
    recordingOffsetMs: clampRecordingOffsetMs(recordingOffsetMs),
    bufferFrames: isAudioIoBufferFrames(bufferFrames) ? bufferFrames : DEFAULT_AUDIO_IO_BUFFER_FRAMES,
    sampleRate: isAudioIoSampleRate(sampleRate) ? sampleRate : null,
  };
}

/** The fields that a change names. Unlike stored values, wrong ones are refused; only a device id never is. */
export function parseAudioIoPreferencePatch(patch: unknown): Partial<AudioIoPreferences> {
  // No patch at all means no change; null, by contrast, is refused below.
  if (patch === undefined) return {};
  if (!isRecord(patch)) throw new Error("Audio I/O preference patch must be an object");
  const parsed: Partial<AudioIoPreferences> = {};
  // Presence decides, not the value: an absent key stays out of the result, while a present one
  // set to undefined or a blank string resets the device to null.
  if (Object.hasOwn(patch, "outputDeviceId")) parsed.outputDeviceId = deviceIdOf(patch.outputDeviceId);
  if (Object.hasOwn(patch, "inputDeviceId")) parsed.inputDeviceId = deviceIdOf(patch.inputDeviceId);
  if (Object.hasOwn(patch, "recordingOffsetMs")) {
    if (!isFiniteNumber(patch.recordingOffsetMs)) throw new Error("recordingOffsetMs must be finite");
    parsed.recordingOffsetMs = clampRecordingOffsetMs(patch.recordingOffsetMs);
  }
  if (Object.hasOwn(patch, "bufferFrames")) {
    if (!isAudioIoBufferFrames(patch.bufferFrames)) throw new Error("bufferFrames must be one of 128, 256, or 512");
    parsed.bufferFrames = patch.bufferFrames;
  }
  if (Object.hasOwn(patch, "sampleRate")) {
    // Null has to be let through separately, since it is no entry in the list of rates.
    if (patch.sampleRate !== null && !isAudioIoSampleRate(patch.sampleRate)) {
      throw new Error("sampleRate must be null or one of 44100, 48000, 88200, or 96000");
    }
    parsed.sampleRate = patch.sampleRate;
  }
  return parsed;
}

export function isAudioIoBufferFrames(value: unknown): value is AudioIoBufferFrames {
  return isOneOf(AUDIO_IO_BUFFER_FRAMES, value);
}

export function isAudioIoSampleRate(value: unknown): value is AudioIoSampleRate {
  return isOneOf(AUDIO_IO_SAMPLE_RATES, value);
}

export function clampRecordingOffsetMs(offsetMs: unknown): number {
  return clampNumber(offsetMs, -MAX_RECORDING_OFFSET_MS, MAX_RECORDING_OFFSET_MS, 0);
}

function deviceIdOf(value: unknown): string | null {
  // The `||` turns the empty string that trimming may leave into null, so "  " becomes null and "
  // speakers " becomes "speakers".
  return typeof value === "string" ? value.trim() || null : null;
}
