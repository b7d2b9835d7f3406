export const NOTE_TO_SEMITONE: Readonly<Record<string, number | undefined>> = {
  C: 0,
  "C#": 1,
  Db: 1,
  D: 2,
  "D#": 3,
  Eb: 3,
  E: 4,
  F: 5,
  "F#": 6,
  Gb: 6,
  G: 7,
  "G#": 8,
  Ab: 8,
  A: 9,
  "A#": 10,
  Bb: 10,
  B: 11,
};

export const NOTE_NAME_REGEX = /^([A-G][b#]?)(\d+)$/;

/** C0: an octave has no sign in the notation. A line with a note below can't be read, and nobody hears it. */
export const LOWEST_WRITTEN_NOTE = 12;

const SHARP_NAMES = ["C", "C#", "D", "D#", "E", "F", "F#", "G", "G#", "A", "A#", "B"];

/** `noteNameToMidi("C4")` is 60. Names above G9 give numbers above 127, which the note edits refuse. */
export function noteNameToMidi(name: string): number | null {
  const [, spelling, octave] = NOTE_NAME_REGEX.exec(name) ?? [];
  const semitone = spelling && NOTE_TO_SEMITONE[spelling];
  return typeof semitone === "number" ? (Number(octave) + 1) * 12 + semitone : null;
}

export function midiToNoteName(pitch: number): string {
  return `${SHARP_NAMES[pitch % 12]}${Math.floor(pitch / 12) - 1}`;
}
