/*
 * Gets an audio file of the browser ready for preview: the file is found under its root, judged by
 * its name, opened for a check of type and size, and then handed to the audio host by its path.
 * Each step must pass before the next one runs. Failures of the host are turned into the file
 * browser's own errors.
 */
import { isSampleAssetFormat, type LoadedFilePreview, type PreviewLoadFileOptions } from "@corvane/agent";
import { AUDIO_FILE_MAX_BYTES } from "@corvane/agent-contracts";
import { getAudioSidecarService } from "../audioSidecar/index.ts";
import { errorCodeOf, FileBrowserError } from "./fileBrowserError.ts";
import {
  assertKind,
  openChecked,
  type ResolveBrowserFile,
  resolveSource,
  sourceTooLarge,
  sourceUnsupported,
} from "./sources.ts";

interface FileBrowserPreviewsOptions {
  resolveBrowserFile: ResolveBrowserFile;
  loadPreview: (file: PreviewLoadFileOptions) => Promise<LoadedFilePreview>;
  maxAudioBytes?: number;
}

export interface FileBrowserPreviews {
  previewLoad(rootId: string, relPath: string, previewId: string): Promise<LoadedFilePreview>;
}

/** Has the audio host get a file ready to be listened to. It reads the file where it lies. */
export function createFileBrowserPreviews({
  resolveBrowserFile,
  loadPreview,
  maxAudioBytes = AUDIO_FILE_MAX_BYTES,
}: FileBrowserPreviewsOptions): FileBrowserPreviews {
  return {
    async previewLoad(rootId, relPath, previewId) {
      const source = await resolveSource({ kind: "browser", rootId, relPath }, resolveBrowserFile);
      // Goes by the name alone: "Kick.WAV", once classed as audio, gives the format "wav".
      const format = assertKind(source.displayName, "audio", "preview");
      if (!isSampleAssetFormat(format)) throw sourceUnsupported("preview");
      const { file, byteLength, modifiedMs } = await openChecked(source.absolutePath, maxAudioBytes, "preview");
      // The handle served for the size and time only. The host is given the path instead.
      await file.close();
      // Covers the host's call alone, so errors from finding or opening the file keep their own
      // codes.
      try {
        const { absolutePath } = source;
        const request = { previewId, absolutePath, format, sizeBytes: byteLength, modifiedMs };
        const { durationSeconds, channels, sampleRate, cached } = await loadPreview(request);
        return { previewId, durationSeconds, channels, sampleRate, cached };
      } catch (error) {
        throw declaredPreviewFailure(error);
      }
    },
  };
}

export const appFileBrowserPreviews = (resolveBrowserFile: ResolveBrowserFile): FileBrowserPreviews =>
  createFileBrowserPreviews({
    resolveBrowserFile,
    loadPreview: (file) => getAudioSidecarService().previewLoadFile(file),
  });

/**
 * A code not listed here, or none, counts as "preview_unavailable". The host's error stays
 * attached as the cause.
 */
function declaredPreviewFailure(error: unknown): FileBrowserError {
  switch (errorCodeOf(error)) {
    case "unsupported_format":
      return sourceUnsupported("preview", error);
    case "too_large":
      return sourceTooLarge("preview", error);
    case "undecodable":
      return new FileBrowserError("undecodable", "The audio in this file could not be read", { cause: error });
    case "preview_busy":
      return new FileBrowserError("preview_busy", "Preview is busy loading other files", { cause: error });
    default:
      return new FileBrowserError("preview_unavailable", "Preview is not available right now", { cause: error });
  }
}
