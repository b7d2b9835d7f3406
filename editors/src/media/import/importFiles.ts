/*
 * Reads files through the client it is given, and turns what goes wrong into an ImportFileError
 * with a text for the user. One function each handles a single MIDI or audio file, while readEach
 * takes a reader through a list and joins its failures into one error.
 */
import { type AudioImportResult, EdgeError, type FileBrowserFileKind, type FileImportSource } from "@corvane/agent";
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
  // Only the parsing is inside: a failed read already has its own text from failFor, which this
  // one would replace.
  try {
    return await importMidiFileToRavoScript(bytes);
  } catch (cause) {
    throw new ImportFileError(`“${name}” isn't a MIDI file Corvane can read.`, { cause });
  }
}

export const importAudioFile = (
  { source, name }: Pick<ImportFile, "source" | "name">,
  projectId: string,
  client: Pick<FileImportClient, "importAudio">,
): Promise<AudioImportResult> => client.importAudio(source, projectId).catch(failFor(name));

/** Goes on behind one that fails: who has several damaged ones would be told of the next at each try. */
export async function readEach<File extends Pick<ImportFile, "name">>(
  files: readonly File[],
  read: (file: File) => Promise<void>,
): Promise<void> {
  const failures: { readonly name: string; readonly error: ImportFileError }[] = [];
  for (const file of files) {
    try {
      await read(file);
    } catch (error) {
      // Any other error isn't about a single file, so it ends the loop at once, and failures
      // collected so far go unreported.
      if (!(error instanceof ImportFileError)) throw error;
      failures.push({ name: file.name, error });
      // Those that still fit would only take the last room.
      if (error.cause instanceof EdgeError && error.cause.failure.code === "disk_full") break;
    }
  }
  const [first, ...others] = failures;
  if (!first) return;
  if (others.length === 0) throw first.error;
  // If a, b and c fail, the message is the full text for a, followed by “b” and “c” couldn't be
  // imported either.
  const names = new Intl.ListFormat("en").format(others.map(({ name }) => `“${name}”`));
  throw new ImportFileError(`${first.error.message} ${names} couldn't be imported either.`, { cause: first.error });
}

/**
 * The handler always throws, so a catch with it leaves the promise's type as it was. The cause has
 * to be kept: readEach looks there for a full disk.
 */
const failFor = (name: string) => (cause: unknown) => {
  throw new ImportFileError(describeImportFailure(name, cause), { cause });
};
