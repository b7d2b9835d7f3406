import { decibels } from "../../dsp/testing/levels.ts";
import { BLOCK_FRAMES, type SampleBuffer, type Voice } from "../../engine/parts.ts";

// Recordings made from formulas, and what a voice plays of them.

export const RATE = 48_000;

export function recording(
  frameCount: number,
  sample: (frame: number) => number,
  { sampleRate = RATE, right }: { sampleRate?: number; right?: (frame: number) => number } = {},
): SampleBuffer {
  const channels = [sample, ...(right ? [right] : [])].map((each) =>
    Float32Array.from({ length: frameCount }, (_, frame) => each(frame)),
  );
  return { id: 1, channels, sampleRate, frameCount };
}

export function sine(hz: number, sampleRate = RATE, amplitude = 0.5) {
  return (frame: number) => amplitude * Math.sin((2 * Math.PI * hz * frame) / sampleRate);
}

/** Renders the voice in blocks of an odd length, so that their borders fall everywhere. */
export function play(voice: Voice, frames: number, blockFrames = BLOCK_FRAMES - 31) {
  const left = new Float32Array(frames);
  const right = new Float32Array(frames);
  let end = frames;
  for (let from = 0; from < frames; from += blockFrames) {
    if (voice.render(left, right, from, Math.min(frames, from + blockFrames))) continue;
    end = Math.min(frames, from + blockFrames);
    break;
  }
  /** `end` is the frame by which the voice has reported that nothing more will come. */
  return { left, right, end };
}

/** The level in dB of one frequency: 0 for a sine of full scale. */
export function levelAt(hz: number, sound: Float32Array, sampleRate = RATE): number {
  let real = 0;
  let imaginary = 0;
  let weight = 0;
  for (let frame = 0; frame < sound.length; frame++) {
    // A window function whose side lobes lie far below what is measured here.
    const turn = (2 * Math.PI * (frame + 0.5)) / sound.length;
    const window = 0.35875 - 0.48829 * Math.cos(turn) + 0.14128 * Math.cos(2 * turn) - 0.01168 * Math.cos(3 * turn);
    const angle = (2 * Math.PI * hz * frame) / sampleRate;
    real += window * sound[frame] * Math.cos(angle);
    imaginary += window * sound[frame] * Math.sin(angle);
    weight += window;
  }
  return decibels((2 * Math.hypot(real, imaginary)) / weight);
}

/** The frequency of a sine, from how its phase moves between the two halves. */
export function pitchOf(sound: Float32Array, near: number, sampleRate = RATE): number {
  const half = sound.length >> 1;
  const phases = [0, half].map((start) => {
    let real = 0;
    let imaginary = 0;
    for (let frame = 0; frame < half; frame++) {
      const window = 1 - Math.cos((2 * Math.PI * (frame + 0.5)) / half);
      const angle = (2 * Math.PI * near * (start + frame)) / sampleRate;
      real += window * sound[start + frame] * Math.cos(angle);
      imaginary -= window * sound[start + frame] * Math.sin(angle);
    }
    return Math.atan2(imaginary, real);
  });
  const turned = Math.atan2(Math.sin(phases[1] - phases[0]), Math.cos(phases[1] - phases[0]));
  return near + (turned * sampleRate) / (2 * Math.PI * half);
}

/** The level of what lies far above the sound's own pitch, where it is loudest: a click, if there is one. */
export function clickLevel(sound: Float32Array): number {
  // The fifth difference: 0 dB at half the sample rate, next to nothing at low frequencies.
  let sharp = sound;
  for (let pass = 0; pass < 5; pass++) sharp = sharp.map((sample, frame) => (sample - (sharp[frame - 1] ?? 0)) / 2);
  return decibels(sharp.subarray(5).reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0));
}
