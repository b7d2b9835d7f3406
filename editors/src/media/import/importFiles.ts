import type { AudioImportResult, FileBrowserFileKind, FileImportSource } from "@corvane/agent";
import { importMidiFileToRavoScript, type MidiFileImport } from "@corvane/midi-shared";
import type { FileBrowserClient } from "../bridge/fileBrowserClient.ts";
import { describeImportFailure, ImportFileError } from "./importFailures.ts";

/** A file that the user wants in the project. */
export interface ImportFile {
  readonly source: FileImportSource;
  readonly kind: FileBrowserFileKind;
  /** For the user. */
  readonly name: string;
}

export type FileImportClient = Pick<FileBrowserClient, "areTooLarge" | "importAudio" | "readMidi">;

export async function readMidiImportFile(
  { source, name }: ImportFile,
  client: FileImportClient,
): Promise<MidiFileImport> {
  const { bytes } = await client.readMidi(source).catch(failFor(name));
  try {
    return await importMidiFileToRavoScript(bytes);
  } catch (cause) {
    throw new ImportFileError(`“${name}” isn't a MIDI file Corvane can read.`, { cause });
  }
}

export const importAudioFile = (
  { source, name }: ImportFile,
  projectId: string,
  client: FileImportClient,
): Promise<AudioImportResult> => client.importAudio(source, projectId).catch(failFor(name));

const failFor = (name: string) => (cause: unknown) => {
  throw new ImportFileError(describeImportFailure(name, cause), { cause });
};
