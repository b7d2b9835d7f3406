import type { MidiFileImport } from "@corvane/midi-shared";

/** What of a MIDI file a project can't hold, for the user. */
export function midiImportNotices(
  fileName: string,
  { changesTempo, skippedNoteCount, tracks }: Pick<MidiFileImport, "changesTempo" | "skippedNoteCount" | "tracks">,
): readonly string[] {
  const isEmpty = skippedNoteCount === 0 && tracks.every(({ noteCount }) => noteCount === 0);
  const left = skippedNoteCount === 1 ? "1 note was" : `${skippedNoteCount} notes were`;
  return [
    ...(isEmpty ? [`“${fileName}” has no notes, so its clip is empty.`] : []),
    ...(changesTempo
      ? [`“${fileName}” changes its tempo. A project has one tempo, so it plays at that throughout.`]
      : []),
    ...(skippedNoteCount > 0 ? [`${left} left out of “${fileName}”: no clip can hold a note below C0.`] : []),
  ];
}
