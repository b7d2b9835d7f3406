/*
 * Turns the bytes of a MIDI file into preview notes by importing them as RavoScript and parsing
 * that text.
 */
import type { PreviewNote } from "@corvane/agent";
import { importMidiFileMergedRavoScript, parseRavoScript } from "@corvane/midi-shared";
import { FilePreviewError } from "./previewFailures.ts";

/** In beats: a MIDI file is heard at the song's tempo. */
export async function decodeMidiPreviewNotes(bytes: Uint8Array): Promise<readonly PreviewNote[]> {
  // A failure of either the import or the parse becomes "undecodable". The check for no notes
  // stays outside this catch to keep its own code.
  const notes = await readNotes(bytes).catch((cause) => {
    throw new FilePreviewError("undecodable", { cause });
  });
  if (notes.length === 0) throw new FilePreviewError("empty");
  return notes;
}

async function readNotes(bytes: Uint8Array): Promise<readonly PreviewNote[]> {
  const { ravoscript, timeSignature } = await importMidiFileMergedRavoScript(bytes);
  // Entries without a pitch are dropped, so a file with nothing else counts as empty.
  return parseRavoScript(ravoscript, timeSignature).notes.flatMap(({ pitch, velocity, startBeats, durationBeats }) =>
    pitch === undefined ? [] : { pitch, velocity, startBeats, durationBeats },
  );
}
