import {
  type AudioHostErrorCode,
  isSampleAssetFormat,
  type PreviewLoadFileOptions,
  type SidecarPreviewLoadedPayload,
} from "@corvane/agent/audioEngine";
import { AUDIO_FILE_MAX_BYTES } from "@corvane/agent-contracts";
import type { SampleBuffer } from "../engine/parts.ts";
import { clearDropped } from "../host/device/collectGarbage.ts";
import { SoundFileError } from "./soundFileError.ts";

interface KeptFile {
  loading: Promise<SampleBuffer>;
  /** Set once the file is loaded. */
  buffer?: SampleBuffer;
}

/** While someone steps through a list of files, the next one is asked for before the last one is loaded. */
const MAX_LOADING = 3;
/** Enough for a folder of loops. */
const MAX_KEPT_BYTES = 256 * 1024 * 1024;

/** What the file browser calls the failures to load a sample. */
const PREVIEW_CODES = new Map<unknown, AudioHostErrorCode>([
  ["decode_failed", "undecodable"],
  ["sample_buffer_capacity", "too_large"],
]);

/** Keeps the decoded files that were previewed last. */
export class PreviewFiles {
  /** Reads a whole file. A long one takes seconds, so this has to run where it doesn't block other requests. */
  readonly #read: (path: string) => Promise<SampleBuffer>;
  /** Keyed by path, size and time of change; the most recently used file is the last. */
  readonly #files = new Map<string, KeptFile>();
  readonly #fileByPreviewId = new Map<string, KeptFile>();

  constructor(read: (path: string) => Promise<SampleBuffer>) {
    this.#read = read;
  }

  async load(options: PreviewLoadFileOptions): Promise<SidecarPreviewLoadedPayload> {
    const { previewId, absolutePath, format, sizeBytes, modifiedMs } = options;
    if (!isSampleAssetFormat(format)) {
      throw new SoundFileError("unsupported_format", `Files of the kind "${format}" can't be played.`);
    }
    if (sizeBytes > AUDIO_FILE_MAX_BYTES) throw new SoundFileError("too_large", "The file is too large for a preview.");

    const key = JSON.stringify([absolutePath, sizeBytes, modifiedMs]);
    const file = this.#files.get(key) ?? this.#startLoading(absolutePath);
    const cached = file.buffer !== undefined;
    this.#files.delete(key);
    this.#files.set(key, file);
    this.#fileByPreviewId.set(previewId, file);
    try {
      const { channels, sampleRate, frameCount } = await file.loading;
      this.#dropOldest();
      const durationSeconds = frameCount / sampleRate;
      return { previewId, cached, channels: channels.length, sampleRate, frameCount, durationSeconds };
    } catch (error) {
      this.#drop(key, file);
      const code = error instanceof Error && "code" in error ? PREVIEW_CODES.get(error.code) : undefined;
      throw code ? new SoundFileError(code, (error as Error).message, error) : error;
    }
  }

  /** Undefined for a file that was never loaded, or that has been dropped since. */
  bufferOf(previewId: string): SampleBuffer | undefined {
    return this.#fileByPreviewId.get(previewId)?.buffer;
  }

  #startLoading(path: string): KeptFile {
    const loadingCount = this.#files.values().reduce((count, { buffer }) => count + (buffer ? 0 : 1), 0);
    if (loadingCount >= MAX_LOADING) throw new SoundFileError("preview_busy", "Other files are still being loaded.");
    const file: KeptFile = { loading: this.#read(path) };
    file.loading.then(
      (buffer) => (file.buffer = buffer),
      () => {},
    );
    return file;
  }

  /** Drops the files that were used longest ago until the rest fits. The newest stays, however large it is. */
  #dropOldest() {
    const loaded = [...this.#files].filter(([, { buffer }]) => buffer);
    let bytes = loaded.reduce((sum, [, { buffer }]) => sum + bytesOf(buffer), 0);
    for (const [key, file] of loaded.slice(0, -1)) {
      if (bytes <= MAX_KEPT_BYTES) return;
      bytes -= bytesOf(file.buffer);
      this.#drop(key, file);
    }
  }

  #drop(key: string, file: KeptFile) {
    if (this.#files.get(key) === file) this.#files.delete(key);
    for (const [previewId, kept] of this.#fileByPreviewId) {
      if (kept === file) this.#fileByPreviewId.delete(previewId);
    }
    if (file.buffer) clearDropped(file.buffer.channels);
  }
}

function bytesOf(buffer: SampleBuffer | undefined): number {
  return buffer ? buffer.channels.length * buffer.channels[0].byteLength : 0;
}
