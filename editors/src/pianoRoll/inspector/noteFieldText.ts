/*
 * Translates between the text in the note fields and numbers. The parsers answer null for what
 * they can't accept instead of throwing, and the formatters produce the text that is shown again.
 */
import { MIDI_NOTE_MAX } from "@corvane/page/project/read";
import { findGridValue } from "../../music/index.ts";
import { NOTE_NAMES } from "../model/geometry/pitches.ts";

/**
 * Semitones above C, for flat spellings that are looked up before `NOTE_NAMES`.
 */
const FLATS: Readonly<Record<string, number>> = { Db: 1, Eb: 3, Gb: 6, Ab: 8, Bb: 10 };

/** "60" and "C4" are the same. Null for what is neither a number nor a note. */
export function parsePitchInput(text: string): number | null {
  const typed = text.trim();
  if (/^\d{1,3}$/.test(typed)) return midiValue(Number(typed));
  const [, letter = "", accidental = "", octave] = /^([a-g])([#b]?)(-?\d+)$/i.exec(typed) ?? [];
  const name = letter.toUpperCase() + accidental.toLowerCase();
  const pitchClass = FLATS[name] ?? (NOTE_NAMES as readonly string[]).indexOf(name);
  // "Bb3" becomes (3 + 1) * 12 + 10 = 58, and "C-1" becomes 0. "C-2" would be -12, which
  // `midiValue` refuses.
  return pitchClass < 0 ? null : midiValue((Number(octave) + 1) * 12 + pitchClass);
}

export function parseVelocityInput(text: string): number | null {
  const typed = text.trim();
  return /^\d{1,3}$/.test(typed) ? midiValue(Number(typed)) : null;
}

/** An emptied field isn't a 0. Many write 1,5 for one and a half. */
export function parseBeatInput(text: string, least: number): number | null {
  // `Number("")` is 0, hence the explicit NaN, which the finite check below then refuses.
  const beats = text.trim() === "" ? Number.NaN : Number(text.replace(",", "."));
  return Number.isFinite(beats) && beats >= least ? beats : null;
}

/**
 * Rounds to three decimals; the trip back through `Number` drops trailing zeros, so 1.5 gives
 * "1.5" and not "1.500".
 */
export const formatBeatValue = (beats: number): string => String(Number(beats.toFixed(3)));

/** One value, or the smallest and the largest. */
export function formatValueRange(values: readonly number[], format: (value: number) => string): string {
  // Needs at least one value: an empty list would leave `least` at infinity and format that.
  let [least, most] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const value of values) [least, most] = [Math.min(least, value), Math.max(most, value)];
  // The tolerance keeps rounding noise, such as 0.1 + 0.2 beside 0.3, from showing as a range.
  return most - least > 1e-9 ? `${format(least)}–${format(most)}` : format(least);
}

export const gridLabel = (grid: number): string => findGridValue(grid)?.label ?? "1/4";

const midiValue = (value: number): number | null => (value >= 0 && value <= MIDI_NOTE_MAX ? value : null);
