import { DEFAULT_VELOCITY } from "@corvane/midi-shared";
import { clampNumber } from "@corvane/sound-catalog";

export const midiToFrequencyHz = (key: number): number => 440 * 2 ** ((key - 69) / 12);

/** A whole number from 0 to 127, as plans hold it. */
export const planNoteVelocity = ({ velocity }: { readonly velocity?: number }): number =>
  Math.round(clampNumber(velocity, 0, 127, DEFAULT_VELOCITY));

export const applyLevelDb = (levelDb: number, gain: number): number =>
  Number.isFinite(levelDb) && levelDb !== 0 ? Math.max(0, gain * 10 ** (levelDb / 20)) : gain;

/** What a knob from 0 to 1 means as a time: `standard` in its middle, and equal ratios to both of its ends. */
export function macroToSeconds(macro: number, standard: number, minimum: number, maximum: number): number {
  const turned = clampNumber(macro, 0, 1, 0.5);
  const middle = Math.max(minimum, standard);
  if (turned === 0) return minimum;
  if (turned === 0.5) return middle;
  const [from, to, way] =
    turned < 0.5 ? [minimum, middle, 2 * turned] : [middle, Math.max(minimum, maximum), 2 * turned - 1];
  return from * (to / from) ** way;
}
