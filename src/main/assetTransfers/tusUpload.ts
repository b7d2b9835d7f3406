import { createReadStream, type ReadStream } from "node:fs";
import { Upload } from "tus-js-client";
import { StalledTransferError } from "./transferErrors.ts";

/** As long as `fetch` waits. A computer that has slept, or changed its network, never hears that a connection is gone. */
const STALL_MS = 5 * 60_000;

interface TusUpload {
  readonly sourcePath: string;
  readonly endpoint: string;
  /** Where an earlier attempt stood: the upload goes on there. */
  readonly uploadUrl?: string;
  readonly chunkSize: number;
  readonly uploadSize: number;
  readonly metadata: Readonly<Record<string, string>>;
  readonly authToken: string;
  readonly onProgress: (bytesSent: number) => void;
  readonly onUploadUrlAvailable: (uploadUrl: string) => void;
  /** The service has it for good: a later attempt goes on after it. */
  readonly onChunkArrived: () => void;
  readonly signal: AbortSignal;
}

export type UploadWithTus = (upload: TusUpload) => Promise<void>;

/** Sends a file by the tus protocol. It tries once: the transfer queue knows when to try again. */
export const defaultTusUploadRunner: UploadWithTus = async (input) => {
  const { sourcePath, endpoint, uploadUrl, chunkSize, uploadSize, metadata, authToken, signal } = input;
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  // The client only wants to know which file this is.
  const source = createReadStream(sourcePath);
  source.on("error", reject);
  let chunk: ReadStream | undefined;
  // With the client's own reader, a file that is deleted meanwhile ends the program, and a broken upload leaves it open.
  const openFile = async () => ({
    size: uploadSize,
    async slice(start: number, sliceEnd: number) {
      chunk = createReadStream(sourcePath, { start, end: sliceEnd - 1 });
      chunk.on("error", (error) => end(error));
      return { value: Object.assign(chunk, { size: sliceEnd - start }), done: sliceEnd >= uploadSize };
    },
    close() {},
  });
  const upload = new Upload(source, {
    endpoint,
    fileReader: { openFile },
    ...(uploadUrl && { uploadUrl }),
    chunkSize,
    uploadSize,
    metadata: { ...metadata },
    headers: { Authorization: `Bearer ${authToken}`, "x-upsert": "false" },
    retryDelays: null,
    onProgress: (bytesSent) => {
      stallTimer.refresh();
      input.onProgress(bytesSent);
    },
    onUploadUrlAvailable: () => {
      if (upload.url) input.onUploadUrlAvailable(upload.url);
    },
    onChunkComplete: input.onChunkArrived,
    onError: reject,
    onSuccess: () => resolve(),
  });
  const end = (error: Error) => {
    void upload.abort().catch(() => {});
    reject(error);
  };
  const stallTimer = setTimeout(() => end(new StalledTransferError("The upload has stalled")), STALL_MS);
  const abort = () => end(new Error("transfer_aborted"));
  signal.addEventListener("abort", abort);
  try {
    if (signal.aborted) abort();
    else upload.start();
    await promise;
  } finally {
    clearTimeout(stallTimer);
    signal.removeEventListener("abort", abort);
    source.destroy();
    chunk?.destroy();
  }
};
