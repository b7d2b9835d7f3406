/*
 * Turns each track into a MIDI file and packs them into one zip blob named after the project. File
 * names are made distinct first, because they become object keys, where a repeated name would drop
 * the earlier track.
 */
import { zipSync } from "fflate";
import { sanitizeFileBaseName } from "../../read/midiFiles/fileNames.ts";
import { type MidiFileNote, notesToMidiFile } from "../../read/midiFiles/notesToMidiFile.ts";

interface ExportedMidiTrack {
  readonly name: string;
  readonly notes: readonly MidiFileNote[];
  readonly percussion?: boolean;
}

/** One MIDI file for each track. Null without tracks. */
export function exportMidiTracksZip(
  tracks: readonly ExportedMidiTrack[],
  tempo: number | undefined,
  projectName: string,
  timeSignature?: string,
): { readonly blob: Blob; readonly fileName: string } | null {
  if (tracks.length === 0) return null;
  const takenNames = new Set<string>();
  const files = tracks.map(({ name, notes, percussion }, index): [string, Uint8Array] => {
    // A blank name falls back to the track's place: the fourth becomes "Track 4".
    const fileName = freeFileName(sanitizeFileBaseName(name, `Track ${index + 1}`), takenNames);
    return [`${fileName}.mid`, notesToMidiFile(notes, tempo, { name, timeSignature, percussion })];
  });
  return {
    blob: new Blob([zipSync(Object.fromEntries(files))], { type: "application/zip" }),
    fileName: `${sanitizeFileBaseName(projectName, "Corvane Project")}.zip`,
  };
}

/** Some systems take "Bass" and "bass" for the same file. */
function freeFileName(base: string, takenNames: Set<string>): string {
  let name = base;
  // Compares in lower case but keeps the spelling: after "Bass", "bass" becomes "bass (2)".
  for (let number = 2; takenNames.has(name.toLowerCase()); number++) name = `${base} (${number})`;
  takenNames.add(name.toLowerCase());
  return name;
}
