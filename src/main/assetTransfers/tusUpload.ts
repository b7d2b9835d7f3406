import { createReadStream } from "node:fs";
import { Upload } from "tus-js-client";
import { StalledTransferError } from "./transferErrors.ts";

/** As long as `fetch` waits. A computer that has slept, or changed its network, never hears that a connection is gone. */
const STALL_MS = 5 * 60_000;

export interface TusUpload {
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
  readonly signal: AbortSignal;
}

export type UploadWithTus = (upload: TusUpload) => Promise<void>;

/** Sends a file by the tus protocol. It tries once: the transfer queue knows when to try again. */
export const defaultTusUploadRunner: UploadWithTus = async (input) => {
  const { sourcePath, endpoint, uploadUrl, chunkSize, uploadSize, metadata, authToken, signal } = input;
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  // The client reads the parts that it sends by the path of this stream.
  const source = createReadStream(sourcePath);
  source.on("error", reject);
  const upload = new Upload(source, {
    endpoint,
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
  }
};
