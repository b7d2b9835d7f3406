/*
 * Brings a chosen file into a project as audio, or hands back its bytes as MIDI. Both ways resolve
 * the source to a path and check its kind by the display name. Audio is then staged in a folder of
 * its own, imported from there and disposed of, while MIDI is read directly. Failures of the audio
 * import are translated at the end into errors that have a code.
 */
import { rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { type AudioImportResult, classifyFileBrowserFileName, type FileImportSource } from "@corvane/agent";
import { AUDIO_FILE_MAX_BYTES, MIDI_FILE_MAX_BYTES } from "@corvane/agent-contracts";
import {
  type AudioImportRepository,
  importAudioFileForProject,
  isIncompleteSound,
  mapMediaIpcError,
  sanitizeClipName,
} from "../audioFiles/index.ts";
import { getUserDataDirectory } from "../localProject/index.ts";
import { FileBrowserError } from "./fileBrowserError.ts";
import {
  assertKind,
  openChecked,
  type ResolveBrowserFile,
  readAll,
  resolveSource,
  sourceTooLarge,
  sourceUnsupported,
} from "./sources.ts";
import { stageSource } from "./stageSource.ts";

export const FILE_BROWSER_STAGING_DIR_NAME = "file-browser-import";

interface StagedAudio {
  projectId: string;
  absolutePath: string;
  clipName: string;
}

interface FileBrowserImportsOptions {
  resolveBrowserFile: ResolveBrowserFile;
  stagingDir: () => string;
  importAudio: (staged: StagedAudio) => Promise<AudioImportResult>;
  maxAudioBytes?: number;
  maxMidiBytes?: number;
}

export interface FileBrowserImports {
  areTooLarge(sources: readonly FileImportSource[]): Promise<boolean[]>;
  importAudio(source: FileImportSource, projectId: string): Promise<AudioImportResult>;
  readMidi(source: FileImportSource): Promise<{ bytes: Uint8Array }>;
}

/** Also clears away what an earlier run has left. */
export function createFileBrowserImports({
  resolveBrowserFile,
  stagingDir,
  importAudio,
  maxAudioBytes = AUDIO_FILE_MAX_BYTES,
  maxMidiBytes = MIDI_FILE_MAX_BYTES,
}: FileBrowserImportsOptions): FileBrowserImports {
  // Starts at once and isn't awaited here. A failed sweep is ignored, since leftovers don't
  // prevent an import.
  const swept = rm(stagingDir(), { recursive: true, force: true }).catch(() => {});
  const isTooLarge = async (source: FileImportSource) => {
    const { absolutePath, displayName } = await resolveSource(source, resolveBrowserFile);
    // Anything that isn't MIDI by name is measured against the audio limit.
    const maxBytes = classifyFileBrowserFileName(displayName) === "midi" ? maxMidiBytes : maxAudioBytes;
    return (await stat(absolutePath)).size > maxBytes;
  };
  return {
    // What else is wrong with a file, its import says.
    areTooLarge: (sources) => Promise.all(sources.map((source) => isTooLarge(source).catch(() => false))),

    async importAudio(source, projectId) {
      // Without this wait the sweep could delete a copy that has just been staged in the same
      // folder.
      await swept;
      const { absolutePath, displayName } = await resolveSource(source, resolveBrowserFile);
      const extension = assertKind(displayName, "audio", "import");
      const staged = await stageSource(absolutePath, stagingDir(), maxAudioBytes, extension);
      try {
        // Taken from the name that the user sees, as the staged path needn't resemble it.
        const clipName = sanitizeClipName(displayName);
        // The await matters: a bare return would run the finally block and dispose of the staged
        // file while the import still reads it.
        return await importAudio({ projectId, absolutePath: staged.path, clipName });
      } finally {
        await staged.dispose();
      }
    },

    async readMidi(source) {
      const { absolutePath, displayName } = await resolveSource(source, resolveBrowserFile);
      assertKind(displayName, "midi", "import");
      const { file } = await openChecked(absolutePath, maxMidiBytes, "import");
      try {
        // Awaited for the same reason, so the file is closed only after it has been read.
        return { bytes: await readAll(file, maxMidiBytes) };
      } finally {
        await file.close();
      }
    },
  };
}

export const appFileBrowserImports = (
  resolveBrowserFile: ResolveBrowserFile,
  getRepository: () => AudioImportRepository,
): FileBrowserImports =>
  createFileBrowserImports({
    resolveBrowserFile,
    // Both this path and the repository are obtained through functions, so neither has to be
    // available when the imports are set up.
    stagingDir: () => join(getUserDataDirectory(), FILE_BROWSER_STAGING_DIR_NAME),
    importAudio: projectAudioImporter(getRepository),
  });

function projectAudioImporter(getRepository: () => AudioImportRepository): FileBrowserImportsOptions["importAudio"] {
  return async (staged) => {
    try {
      const target = { repo: getRepository(), userDataPath: getUserDataDirectory() };
      return await importAudioFileForProject({ ...target, ...staged });
    } catch (error) {
      throw declaredAudioImportFailure(error);
    }
  };
}

function declaredAudioImportFailure(error: unknown): unknown {
  // Checked before the switch, whose cases don't tell an incomplete file apart.
  if (isIncompleteSound(error)) return new FileBrowserError("incomplete", "The file is incomplete", { cause: error });
  switch (mapMediaIpcError(error).code) {
    case "unsupported_format":
      return sourceUnsupported("import", error);
    case "too_large":
      return sourceTooLarge("import", error);
    case "decode_failed":
    case "probe_failed":
      return new FileBrowserError("undecodable", "The audio in this file could not be read", { cause: error });
    default:
      // An unrecognised failure goes on as it came, with its own type and code.
      return error;
  }
}
