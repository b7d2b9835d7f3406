/*
 * Judges how well a set of samples covers the keyboard, from their root keys alone. The sorted
 * notes give the coverage, and fixed thresholds turn that into warnings, which leave the set
 * valid.
 */
import type { InstrumentSampleEntry } from "./sampleEntry.ts";

/** Only an instrument without any sample can't be played. */
export interface SampleSetValidation {
  readonly isValid: boolean;
  readonly warnings: readonly string[];
  /** In semitones. */
  readonly coverage: {
    readonly lowestNote: number;
    readonly highestNote: number;
    readonly range: number;
    readonly averageSpacing: number;
  };
}

export function validateSampleSet(entries: readonly Pick<InstrumentSampleEntry, "midiNote">[]): SampleSetValidation {
  // The arithmetic below relies on there being a first and a last note.
  if (entries.length === 0) {
    const coverage = { lowestNote: 0, highestNote: 0, range: 0, averageSpacing: 0 };
    return { isValid: false, warnings: ["No samples found"], coverage };
  }
  const notes = entries.map(({ midiNote }) => midiNote).sort((a, b) => a - b);
  const [lowestNote, highestNote] = [notes[0], notes.at(-1)!];
  const range = highestNote - lowestNote;
  // There is one gap fewer than notes: 48, 60 and 72 span 24 semitones in 2 gaps, 12 on average,
  // which warns. Samples on the same key add a gap of 0 and lower the average.
  const averageSpacing = notes.length > 1 ? range / (notes.length - 1) : 0;
  const warnings = [
    ...(range < 24 ? [`Limited range: only ${range} semitones covered`] : []),
    ...(averageSpacing > 6 ? [`Large gaps between samples: average ${averageSpacing.toFixed(1)} semitones`] : []),
    ...(notes.length < 3 ? [`Very few samples: only ${notes.length} found`] : []),
  ];
  return { isValid: true, warnings, coverage: { lowestNote, highestNote, range, averageSpacing } };
}
