/*
 * Makes notes and clicks with known pitch and tempo, and runs a sound through a new meter in
 * blocks of 128 frames. The sounds are always made for `RATE`, so another sample rate would shift
 * their pitch and tempo.
 */
import type { Sound } from "../../effects/testing/sound.ts";
import type { MeasuredRange, Meter } from "../meter.ts";

export const RATE = 48000;

/** What a meter reads for a sound that it gets in blocks, as from the engine. */
export function measured<Reading>(
  createMeter: (sampleRate: number, range?: MeasuredRange) => Meter<Reading>,
  { left, right }: Sound,
  sampleRate = RATE,
  range?: MeasuredRange,
): Reading {
  const meter = createMeter(sampleRate, range);
  for (let frame = 0; frame < left.length; frame += 128) {
    meter.write(left, right, frame, Math.min(frame + 128, left.length));
  }
  return meter.read();
}

export interface Note {
  /** A MIDI key number. */
  pitch: number;
  at: number;
  seconds: number;
}

/** Notes with ten overtones, hit and left to ring. */
export function played(notes: readonly Note[]): Sound {
  // Needs at least one note: the maximum of none is -Infinity, which is no valid length.
  const end = Math.max(...notes.map(({ at, seconds }) => at + seconds));
  const sound = new Float32Array(Math.ceil(end * RATE));
  for (const { pitch, at, seconds } of notes) {
    // The phase per frame of the fundamental; key 69 is 440 Hz, and 12 keys more double it.
    const step = (2 * Math.PI * 440 * 2 ** ((pitch - 69) / 12)) / RATE;
    const start = Math.round(at * RATE);
    const frames = Math.round(seconds * RATE);
    for (let frame = 0; frame < frames; frame++) {
      // Rises within 100 frames, about 2 ms, and falls over the last 1000, so that the note's end
      // makes no click.
      const fade = Math.min(1, frame / 100) * Math.min(1, (frames - frame) / 1000) * Math.exp(-frame / RATE);
      for (let overtone = 1; overtone <= 10; overtone++) {
        sound[start + frame] += (0.1 * fade * Math.sin(overtone * step * frame)) / overtone;
      }
    }
  }
  return onBothSides(sound);
}

export function clicks(bpm: number, seconds: number): Sound {
  // May be a fraction, such as 16551.72 frames at 174 BPM; rounding it would let the clicks drift
  // off the tempo.
  const beat = (60 / bpm) * RATE;
  return onBothSides(
    Float32Array.from({ length: seconds * RATE }, (_, frame) => {
      const sinceClick = Math.floor(frame % beat);
      return 0.8 * Math.exp(-sinceClick / 60) * Math.sin(sinceClick / 5);
    }),
  );
}

function onBothSides(sound: Float32Array): Sound {
  // Both sides are the same array, so a change to one changes the other.
  return { left: sound, right: sound };
}
