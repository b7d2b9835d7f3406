// What a project can be set to. The order of each list is the order in which every picker shows it.

/** The note notation can read more meters. */
export const TIME_SIGNATURE_OPTIONS = ["4/4", "3/4", "6/8", "9/8", "12/8"] as const;

/** The notes of a scale as semitones above its root. "Any" means that none is chosen, not that no note is allowed. */
export const SCALES = [
  { name: "Any", intervals: [] },
  { name: "Major", intervals: [0, 2, 4, 5, 7, 9, 11] },
  { name: "Minor", intervals: [0, 2, 3, 5, 7, 8, 10] },
  { name: "Dorian", intervals: [0, 2, 3, 5, 7, 9, 10] },
  { name: "Mixolydian", intervals: [0, 2, 4, 5, 7, 9, 10] },
  { name: "Pentatonic", intervals: [0, 2, 4, 7, 9] },
  { name: "Blues", intervals: [0, 3, 5, 6, 7, 10] },
  { name: "Chromatic", intervals: [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11] },
] as const satisfies readonly Scale[];

export interface Scale {
  readonly name: string;
  readonly intervals: readonly number[];
}

/** What a project stores as its key. */
export const KEY_NAMES = [
  "Any",
  "C",
  "C#/D♭",
  "D",
  "D#/E♭",
  "E",
  "F",
  "F#/G♭",
  "G",
  "G#/A♭",
  "A",
  "A#/B♭",
  "B",
] as const;
