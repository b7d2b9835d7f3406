import { SCALES, type Scale } from "@corvane/agent-contracts";

/** The rows of the piano roll. */
export const PIANO_ROLL_LOWEST_PITCH = 12;
export const PIANO_ROLL_HIGHEST_PITCH = 96;

export const NOTE_NAMES = ["C", "C#", "D", "D#", "E", "F", "F#", "G", "G#", "A", "A#", "B"] as const;

export const SCALE_INTERVALS: ReadonlyMap<string, readonly number[]> = new Map(
  (SCALES as readonly Scale[]).map(({ name, intervals }) => [name, intervals]),
);

/** What a project stores as its key or scale. */
type Choice = string | null | undefined;

const BLACK_KEYS = new Set([1, 3, 6, 8, 10]);

export const isBlackKey = (pitch: number): boolean => BLACK_KEYS.has(pitchClass(pitch));

/** `pitchLabel(60)` is "C4". */
export const pitchLabel = (pitch: number): string => `${NOTE_NAMES[pitchClass(pitch)]}${Math.floor(pitch / 12) - 1}`;

/** Of a key as projects store it: "C#/D♭" is 1. A key that isn't chosen, or that nobody knows, counts as C. */
export const keyPitchClass = (key: Choice): number =>
  Math.max(0, (NOTE_NAMES as readonly string[]).indexOf(key?.split("/")[0]?.trim() ?? ""));

/** These two leave no note out, so there is nothing to show and nothing to snap to. */
const isFreeScale = (scale: Choice): boolean => !scale || scale === "Chromatic" || scale === "Any";

export const isScaleHighlightActive = (enabled: boolean, scale: Choice): boolean => enabled && !isFreeScale(scale);

export function isPitchInScale(pitch: number, key: Choice, scale: Choice): boolean {
  if (isFreeScale(scale)) return false;
  const intervals = SCALE_INTERVALS.get(scale!) ?? SCALE_INTERVALS.get("Chromatic")!;
  return intervals.includes(pitchClass(pitch - keyPitchClass(key)));
}

/** The nearest pitch of the scale that has a row; of two that are equally near, the lower one. */
export function snapPitchToScale(pitch: number, key: Choice, scale: Choice, snap = true): number {
  if (!snap || isFreeScale(scale)) return Math.round(pitch);
  const intervals = SCALE_INTERVALS.get(scale!) ?? SCALE_INTERVALS.get("Major")!;
  const root = keyPitchClass(key);
  let nearest: number | undefined;
  for (let candidate = PIANO_ROLL_LOWEST_PITCH; candidate <= PIANO_ROLL_HIGHEST_PITCH; candidate++) {
    if (!intervals.includes(pitchClass(candidate - root))) continue;
    if (nearest === undefined || Math.abs(candidate - pitch) < Math.abs(nearest - pitch)) nearest = candidate;
  }
  return nearest ?? Math.round(pitch);
}

export const uniquePitchesDescending = (pitches: Iterable<number>): readonly number[] =>
  [...new Set(Array.from(pitches).filter(Number.isFinite).map(Math.round))].sort((a, b) => b - a);

export const sortNotesByStartAndPitch = <Note extends { readonly startBeats: number; readonly pitch: number }>(
  notes: readonly Note[],
): readonly Note[] => notes.toSorted((a, b) => a.startBeats - b.startBeats || a.pitch - b.pitch);

const pitchClass = (pitch: number): number => ((pitch % 12) + 12) % 12;
