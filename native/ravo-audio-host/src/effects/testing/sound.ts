import type { EffectDescriptor } from "@corvane/agent/audioEngine";
import { decibels } from "../../dsp/testing/levels.ts";
import type { Effect } from "../../engine/parts.ts";

export { peakOf } from "../../dsp/testing/levels.ts";

export interface Sound {
  left: Float32Array;
  right: Float32Array;
}

/** The same on both sides, unless the right has a wave of its own. */
export function soundOf(frames: number, wave: (frame: number) => number, rightWave = wave): Sound {
  return {
    left: Float32Array.from({ length: frames }, (_, frame) => wave(frame)),
    right: Float32Array.from({ length: frames }, (_, frame) => rightWave(frame)),
  };
}

export function tone(hz: number, sampleRate: number, level = 0.5): (frame: number) => number {
  return (frame) => level * Math.sin((2 * Math.PI * hz * frame) / sampleRate);
}

/** Even from -1 to 1, and the same every time. */
export function noise(seed = 1): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1664525) + 1013904223) | 0;
    return state / 2 ** 31;
  };
}

/** What comes out of an effect, in blocks as the engine asks for them. Between blocks something may happen. */
export function through(
  effect: Effect<EffectDescriptor>,
  input: Sound,
  before: (frame: number) => void = () => {},
): Sound {
  const output = { left: input.left.slice(), right: input.right.slice() };
  for (let frame = 0; frame < input.left.length; frame += 128) {
    before(frame);
    effect.process(output.left, output.right, frame, Math.min(frame + 128, input.left.length));
  }
  return output;
}

/** The level of one frequency in a stretch of sound; 1 is a tone of full scale. */
export function levelAt(sound: Float32Array, hz: number, sampleRate: number, from = 0, to = sound.length): number {
  let real = 0;
  let imaginary = 0;
  let weights = 0;
  for (let frame = from; frame < to; frame++) {
    const weight = 1 - Math.cos((2 * Math.PI * (frame - from + 0.5)) / (to - from));
    const angle = (2 * Math.PI * hz * frame) / sampleRate;
    real += weight * sound[frame]! * Math.cos(angle);
    imaginary += weight * sound[frame]! * Math.sin(angle);
    weights += weight;
  }
  return (2 * Math.hypot(real, imaginary)) / weights;
}

/** What an effect does to the frequencies from 20 Hz to 20 kHz, by its answer to a single click. */
export function responseDb(effect: Effect<EffectDescriptor>, sampleRate: number): { hz: number; db: number }[] {
  const answer = through(
    effect,
    soundOf(2 ** 14, (frame) => (frame === 0 ? 1 : 0)),
  ).left;
  return Array.from({ length: 31 }, (_, step) => {
    const hz = Math.round(20 * 1000 ** (step / 30));
    let real = 0;
    let imaginary = 0;
    for (let frame = 0; frame < answer.length; frame++) {
      const angle = (2 * Math.PI * hz * frame) / sampleRate;
      real += answer[frame]! * Math.cos(angle);
      imaginary += answer[frame]! * Math.sin(angle);
    }
    return { hz, db: decibels(Math.hypot(real, imaginary)) };
  });
}
