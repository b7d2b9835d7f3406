import { createHash } from "node:crypto";
import { once } from "node:events";
import { Worker } from "node:worker_threads";
import { openNoFollow } from "./exactFile.ts";

/** A stretch of a file with the digest of what belongs there. */
export interface ProvenSpan {
  readonly start: number;
  readonly byteLength: number;
  /** In lower case. */
  readonly sha256: string;
}

const WORKER_PATH = new URL("./provenContentWorker.ts", import.meta.url);
const BUFFER_BYTES = 256 * 1024;
/** Less is read before a thread has started. */
const READ_BESIDE_BYTES = 16 * 1024 * 1024;
/** Hashing takes most of the time: two thirds of a second for a gigabyte. */
const READERS = 4;

/** Whether the file holds in each stretch what belongs there. Large files are read beside the main process. */
export async function hasContent(path: string, spans: readonly ProvenSpan[]): Promise<boolean> {
  const byteLength = spans.reduce((sum, span) => sum + span.byteLength, 0);
  if (byteLength < READ_BESIDE_BYTES) return readsAs(path, spans);
  const shares = Array.from({ length: READERS }, (_, reader) => spans.filter((_, index) => index % READERS === reader));
  const answers = await Promise.all(shares.filter((share) => share.length > 0).map((share) => askWorker(path, share)));
  return answers.every(Boolean);
}

async function askWorker(path: string, spans: readonly ProvenSpan[]): Promise<boolean> {
  const worker = new Worker(WORKER_PATH, { workerData: { path, spans } });
  try {
    const [answer] = await once(worker, "message");
    return answer;
  } finally {
    await worker.terminate();
  }
}

export async function readsAs(path: string, spans: readonly ProvenSpan[]): Promise<boolean> {
  const buffer = Buffer.allocUnsafeSlow(BUFFER_BYTES);
  await using file = await openNoFollow(path);
  for (const { start, byteLength, sha256 } of spans) {
    const hash = createHash("sha256");
    for (let done = 0; done < byteLength; ) {
      const { bytesRead } = await file.read(buffer, 0, Math.min(BUFFER_BYTES, byteLength - done), start + done);
      if (bytesRead === 0) return false;
      hash.update(buffer.subarray(0, bytesRead));
      done += bytesRead;
    }
    if (hash.digest("hex") !== sha256) return false;
  }
  return true;
}
