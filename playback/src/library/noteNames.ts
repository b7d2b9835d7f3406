import { midiToNoteName, NOTE_TO_SEMITONE } from "@corvane/midi-shared";
import { pageLogger } from "@corvane/page/log";

const LOWEST_NOTE = 0;
const HIGHEST_NOTE = 127;

/** `"C4"` is 60. Unlike notes in a clip's text, samples may lie below C0: `"A-1"` is 9. */
export function noteNameToMidi(name: string): number | undefined {
  const [, note, octave] = /^([A-G][#b]?)(-?\d+)$/.exec(name) ?? [];
  if (!note) return reject(`Invalid note name: ${name}`);
  const semitone = NOTE_TO_SEMITONE[note];
  if (semitone === undefined) return reject(`Unknown note: ${note}`);
  const midi = (Number(octave) + 1) * 12 + semitone;
  return isMidiNote(midi) ? midi : reject(`MIDI note out of range: ${midi} for ${name}`);
}

/** `60` is "C4"; nothing outside of the 128 keys. */
export const midiPitchLabel = (midi: number): string | undefined =>
  isMidiNote(midi) ? midiToNoteName(midi) : undefined;

const isMidiNote = (midi: number): boolean => midi >= LOWEST_NOTE && midi <= HIGHEST_NOTE;

function reject(reason: string): undefined {
  pageLogger.warn(`[noteUtils] ${reason}`);
}
