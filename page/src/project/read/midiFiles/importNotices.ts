import type { MidiFileImport } from "@corvane/midi-shared";

/** What of a MIDI file a project can't hold, for the user. */
export function midiImportNotices(
  fileName: string,
  { changesTempo, skippedNoteCount }: Pick<MidiFileImport, "changesTempo" | "skippedNoteCount">,
): readonly string[] {
  const left = skippedNoteCount === 1 ? "1 note was" : `${skippedNoteCount} notes were`;
  return [
    ...(changesTempo
      ? [`“${fileName}” changes its tempo. A project has one tempo, so it plays at that throughout.`]
      : []),
    ...(skippedNoteCount > 0 ? [`${left} left out of “${fileName}”: no clip can hold a note below C0.`] : []),
  ];
}
