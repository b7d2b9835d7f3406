export const TIME_SIGNATURES = ["4/4", "3/4", "6/8", "9/8", "12/8"];
export const KEYS = ["Any", "C", "C#/D♭", "D", "D#/E♭", "E", "F", "F#/G♭", "G", "G#/A♭", "A", "A#/B♭", "B"];
export const SCALES = ["Any", "Major", "Minor", "Dorian", "Mixolydian", "Pentatonic", "Blues", "Chromatic"];

export const KEY_SCALE_ABBREVIATIONS: Readonly<Record<string, string>> = {
  Major: "maj",
  Minor: "min",
  Dorian: "dor",
  Phrygian: "phr",
  Lydian: "lyd",
  Mixolydian: "mix",
  Aeolian: "aeo",
  Locrian: "loc",
  Pentatonic: "pen",
  Blues: "blu",
  Chromatic: "chr",
};

export interface KeyTexts {
  readonly label: string;
  readonly compactLabel: string;
  readonly tooltip: string;
}

export function keyTexts(key: string, scale: string): KeyTexts {
  if (key === "Any" && scale === "Any") return { label: "—", compactLabel: "—", tooltip: "Key / Scale" };
  const short = KEY_SCALE_ABBREVIATIONS[scale] ?? scale.slice(0, 3).toLowerCase();
  return { label: `${key} ${short}`, compactLabel: `${key}${short}`, tooltip: `${key} ${scale}` };
}

const MIN_TEMPO = 20;
const MAX_TEMPO = 300;
const BPM_PER_PIXEL = 0.5;

export const clampTempo = (bpm: number): number => Math.min(MAX_TEMPO, Math.max(MIN_TEMPO, bpm));

/** What can't be read leaves the tempo as it is. */
export function readTypedTempo(text: string, stored: number): number {
  const typed = Number.parseInt(text, 10);
  return Number.isNaN(typed) ? stored : clampTempo(typed);
}

export const draggedTempo = (from: number, pixelsUp: number): number =>
  clampTempo(Math.round(from + pixelsUp * BPM_PER_PIXEL));
