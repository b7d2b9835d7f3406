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
  /** What to say when something else is there. */
  readonly fault?: () => Error;
}

const WORKER_PATH = new URL("./provenContentWorker.ts", import.meta.url);
const BUFFER_BYTES = 256 * 1024;
/** Less is read before a thread has started. */
const READ_BESIDE_BYTES = 16 * 1024 * 1024;
/** Hashing takes most of the time: two thirds of a second for a gigabyte. */
const READERS = 4;

/** A stretch in which the file holds something else than what belongs there. Large files are read by other threads. */
export async function findWrongSpan(path: string, spans: readonly ProvenSpan[]): Promise<ProvenSpan | undefined> {
  const byteLength = spans.reduce((sum, span) => sum + span.byteLength, 0);
  if (byteLength < READ_BESIDE_BYTES) return spans[await findWrongIndex(path, spans)];
  const shares = Array.from({ length: READERS }, (_, reader) => spans.filter((_, index) => index % READERS === reader));
  const found = await Promise.all(
    shares.filter((share) => share.length > 0).map(async (share) => share[await askWorker(path, share)]),
  );
  return found.find((span) => span !== undefined);
}

async function askWorker(path: string, share: readonly ProvenSpan[]): Promise<number> {
  // Functions can't go to another thread.
  const spans = share.map(({ start, byteLength, sha256 }) => ({ start, byteLength, sha256 }));
  const worker = new Worker(WORKER_PATH, { workerData: { path, spans } });
  try {
    const [answer] = await once(worker, "message");
    return answer;
  } finally {
    await worker.terminate();
  }
}

/** -1 when all is as it should be. */
export async function findWrongIndex(path: string, spans: readonly ProvenSpan[]): Promise<number> {
  const buffer = Buffer.allocUnsafeSlow(BUFFER_BYTES);
  await using file = await openNoFollow(path);
  for (const [index, { start, byteLength, sha256 }] of spans.entries()) {
    const hash = createHash("sha256");
    for (let done = 0; done < byteLength; ) {
      const { bytesRead } = await file.read(buffer, 0, Math.min(BUFFER_BYTES, byteLength - done), start + done);
      if (bytesRead === 0) return index;
      hash.update(buffer.subarray(0, bytesRead));
      done += bytesRead;
    }
    if (hash.digest("hex") !== sha256) return index;
  }
  return -1;
}
