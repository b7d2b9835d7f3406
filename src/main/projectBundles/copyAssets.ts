import { once } from "node:events";
import { fdatasync } from "node:fs";
import { promisify } from "node:util";
import { Worker } from "node:worker_threads";
import type { ProjectBundleAsset } from "../export/index.ts";
import type { EntryCopied, EntryCopy } from "./copyEntry.ts";
import { assetFailure } from "./orderedStreamingZip.ts";
import type { ZipEntryRecord } from "./zipFormat.ts";

const WORKER_PATH = new URL("./copyEntryWorker.ts", import.meta.url);
/** Two are as fast as a fast disk. */
const COPIERS = 2;
/** The disk is told to write after so many bytes, or it would have nothing to do until the end. */
const FLUSH_BYTES = 64 * 1024 * 1024;

const flush = promisify(fdatasync);

/** Fills the entries' room in the archive, several at a time, and completes their records. */
export async function copyAssets(
  archive: number,
  entries: readonly { record: ZipEntryRecord; asset: ProjectBundleAsset }[],
  beforeAsset?: () => Promise<void>,
): Promise<void> {
  const copiers: Copier[] = [];
  const waiting = entries.values();
  let flushed = Promise.resolve();
  let unflushedBytes = 0;
  const copyWaiting = async (copier: Copier) => {
    for (const { record, asset } of waiting) {
      await beforeAsset?.();
      record.crc32 = await copier.copy(record, asset);
      unflushedBytes += asset.byteLength;
      if (unflushedBytes < FLUSH_BYTES) continue;
      unflushedBytes = 0;
      flushed = flushed.then(() => flush(archive));
      flushed.catch(() => {});
    }
  };
  try {
    while (copiers.length < Math.min(COPIERS, entries.length)) copiers.push(startCopier(archive));
    await Promise.all(copiers.map(copyWaiting));
  } finally {
    // All has to end before the archive is closed: its descriptor may be another file's next.
    await Promise.all(copiers.map((copier) => copier.end()));
    await flushed;
  }
}

type Copier = ReturnType<typeof startCopier>;

/** The main process would stand still for a second for each gigabyte. */
function startCopier(archive: number) {
  const worker = new Worker(WORKER_PATH, { workerData: archive });
  const failed = new Promise<never>((_, reject) => worker.once("error", reject));
  // It may fail while nobody waits for it.
  failed.catch(() => {});
  return {
    async copy({ name, offset }: ZipEntryRecord, asset: ProjectBundleAsset): Promise<number> {
      const { absolutePath, byteLength } = asset;
      const entry: EntryCopy = { name, offset, absolutePath, byteLength };
      worker.postMessage(entry);
      const [copied]: [EntryCopied] = await Promise.race([once(worker, "message") as Promise<[EntryCopied]>, failed]);
      if ("problem" in copied) throw assetFailure(asset, copied.problem, copied.cause);
      return copied.crc32;
    },
    /** Nothing is being written any more afterwards. */
    end: () => worker.terminate(),
  };
}
