/*
 * Imports audio into the current project as samples that no instrument holds yet. Both ways in,
 * one for given sources and one for a picker, note the import session first, await the import, and
 * check that the session is still current before handing over any samples. If the project was left
 * meanwhile, what was imported is released and the outcome is a failure. Whoever receives the
 * samples takes over the duty to discard them if they find no place.
 */
import type { AudioImportResult, FileImportSource } from "@corvane/agent";
import { leftTooEarly } from "@corvane/page/project/edit";
import { errorMessage } from "@corvane/sound-catalog";
import { discardImportedAssets, pickAndImportAudio } from "../bridge/audioImportClient.ts";
import { createFileBrowserClient, type FileBrowserClient } from "../bridge/fileBrowserClient.ts";
import { lastPathSegment } from "../drops/browserFileDrag.ts";
import { importAudioFile, readEach } from "../import/importFiles.ts";
import { currentImportSession, isImportSessionCurrent } from "../import/importSession.ts";
import { soundNotices } from "../import/soundNotices.ts";

/** A sound that belongs to the project, and to no instrument yet. */
export interface ImportedSample {
  /**
   * Kept with each sample so that a later discard names the project it was imported into, even if
   * another one is open by then.
   */
  readonly projectId: string;
  readonly asset: Pick<
    AudioImportResult,
    "assetId" | "contentHash" | "byteLength" | "mediaType" | "durationSeconds" | "channels" | "sampleRate"
  >;
  readonly name: string;
}

export type SampleImportOutcome =
  | {
      readonly status: "imported";
      readonly samples: readonly ImportedSample[];
      /** For the user, once the samples are where they belong. */
      readonly warnings: readonly string[];
    }
  /** The message is for the user. */
  | { readonly status: "failed"; readonly message: string }
  | { readonly status: "cancelled" };

const NO_PROJECT = { status: "failed", message: "No project selected." } as const;

/** All of the files or none: what was imported before one fails is released again. */
export async function importSampleFiles(
  sources: readonly FileImportSource[],
  { client = createFileBrowserClient() }: { readonly client?: Pick<FileBrowserClient, "importAudio"> | null } = {},
): Promise<SampleImportOutcome> {
  const session = currentImportSession();
  if (!session) return NO_PROJECT;
  if (!client) return { status: "failed", message: "Sample import is only available in Corvane Desktop." };
  const { projectId } = session;
  const files = sources.map((source) => ({
    source,
    name: lastPathSegment(source.kind === "browser" ? source.relPath : source.droppedPath),
  }));
  const samples: ImportedSample[] = [];
  const sounds: AudioImportResult[] = [];
  try {
    await readEach(files, async (file) => {
      const imported = await importAudioFile(file, projectId, client);
      // Recorded before the session check below, so that a file that finished just as the project
      // was left is released with the others.
      samples.push(importedSampleRecord(projectId, imported, file.name));
      sounds.push(imported);
      // Ends the reading. The catch block tests the session again and lets giveUp word the
      // message, so this text isn't the one returned.
      if (!isImportSessionCurrent(session)) throw new Error("The project was left");
    });
  } catch (error) {
    // Asked before the error is looked at: once the project was left, that is what the user is
    // told, whatever else failed.
    if (!isImportSessionCurrent(session)) return giveUp(samples, files);
    discardImportedSamples(samples);
    return { status: "failed", message: errorMessage(error) };
  }
  return { status: "imported", samples, warnings: soundNotices(sounds) };
}

export async function pickAndImportSample(onPicked?: () => void): Promise<SampleImportOutcome> {
  const session = currentImportSession();
  if (!session) return NO_PROJECT;
  const { projectId } = session;
  const picked = await pickAndImportAudio({ projectId, onPicked });
  if (!picked.ok) return { status: "failed", message: picked.error };
  if (picked.cancelled) return { status: "cancelled" };
  const samples = [importedSampleRecord(projectId, picked.importResult, "")];
  // The samples are passed twice: once to be released, once for the names in the message.
  if (!isImportSessionCurrent(session)) return giveUp(samples, samples);
  return { status: "imported", samples, warnings: soundNotices([picked.importResult]) };
}

export const discardImportedSample = ({ projectId, asset }: ImportedSample): void =>
  discardImportedAssets(projectId, [asset]);

export const discardImportedSamples = (samples: readonly ImportedSample[]): void =>
  samples.forEach(discardImportedSample);

/** For a project that was left meanwhile. */
function giveUp(samples: readonly ImportedSample[], files: readonly { readonly name: string }[]): SampleImportOutcome {
  discardImportedSamples(samples);
  return { status: "failed", message: leftTooEarly(files) };
}

function importedSampleRecord(projectId: string, imported: AudioImportResult, fileName: string): ImportedSample {
  const { assetId, contentHash, byteLength, mediaType, durationSeconds, channels, sampleRate, clipName } = imported;
  // The fields are listed one by one, so nothing else from the import result gets into the record.
  // An empty clip name falls back to the file name too, which ?? would not do.
  return {
    projectId,
    asset: { assetId, contentHash, byteLength, mediaType, durationSeconds, channels, sampleRate },
    name: clipName || fileName,
  };
}
