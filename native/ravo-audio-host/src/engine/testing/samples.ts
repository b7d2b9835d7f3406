/*
 * Computes test samples from a function of time: `sampleOf` calls it once per frame, and the other
 * two only supply the wave.
 */
import type { InstrumentSample } from "../../sampler/samplerVoice.ts";
import { RATE } from "./playing.ts";

/** A steady tone, the same on both sides. */
export function humming(id: number, hz: number, seconds: number, level = 0.5): InstrumentSample {
  return sampleOf(id, seconds, (time) => level * Math.sin(2 * Math.PI * hz * time));
}

/** One frame of full scale at a time. */
export function clickAt(id: number, seconds: number, length: number): InstrumentSample {
  // Both times are rounded to frames, so exactly one matches. A click at or past `length` leaves
  // silence.
  return sampleOf(id, length, (time) => (Math.round(time * RATE) === Math.round(seconds * RATE) ? 1 : 0));
}

export function sampleOf(id: number, seconds: number, wave: (seconds: number) => number): InstrumentSample {
  const frameCount = Math.round(seconds * RATE);
  const channel = new Float32Array(new SharedArrayBuffer(frameCount * Float32Array.BYTES_PER_ELEMENT));
  for (let frame = 0; frame < frameCount; frame++) channel[frame] = wave(frame / RATE);
  // Both sides are one array, so a write to either changes both.
  return { id, channels: [channel, channel], sampleRate: RATE, frameCount };
}
