import type { PairedNote } from "./notePairing.ts";

/** Start and length in ticks, note number, velocity. */
export const MIDI_FACT_NOTE_STRIDE = 4;

/** Notes as a flat row of numbers, by start and then by pitch: small to keep, and quick to send to another thread. */
export function packedNotes(notes: readonly PairedNote[]): Float64Array<ArrayBuffer> {
  const packed = new Float64Array(notes.length * MIDI_FACT_NOTE_STRIDE);
  let place = 0;
  for (const { start, length, note, velocity } of byStartAndPitch(notes)) {
    packed[place] = start;
    packed[place + 1] = length;
    packed[place + 2] = note;
    packed[place + 3] = velocity;
    place += MIDI_FACT_NOTE_STRIDE;
  }
  return packed;
}

export function unpackedNotes(packed: Float64Array): PairedNote[] {
  return Array.from({ length: packedNoteCount(packed) }, (_, index) => {
    const place = index * MIDI_FACT_NOTE_STRIDE;
    return {
      start: packed[place]!,
      length: packed[place + 1]!,
      note: packed[place + 2]!,
      velocity: packed[place + 3]!,
    };
  });
}

export function packedNoteCount(packed: Float64Array): number {
  return Math.floor(packed.length / MIDI_FACT_NOTE_STRIDE);
}

/**
 * A file has its notes in order but for the notes of a chord. Moving those is a tenth of the work of a whole sort, which
 * is left for a file that has them in disorder.
 */
function byStartAndPitch(notes: readonly PairedNote[]): readonly PairedNote[] {
  const ordered = notes.slice();
  let movesLeft = 8 * notes.length;
  for (const [index, note] of notes.entries()) {
    let place = index;
    for (; place > 0 && comesBefore(note, ordered[place - 1]!); place -= 1) ordered[place] = ordered[place - 1]!;
    ordered[place] = note;
    movesLeft -= index - place;
    if (movesLeft < 0) return notes.toSorted((one, other) => one.start - other.start || one.note - other.note);
  }
  return ordered;
}

function comesBefore(one: PairedNote, other: PairedNote): boolean {
  return one.start < other.start || (one.start === other.start && one.note < other.note);
}
