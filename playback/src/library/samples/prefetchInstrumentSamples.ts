import { errorMessageOf } from "@corvane/page/log";
import { sampleFileAddress } from "../manifest/instrumentAddresses.ts";
import { instrumentSampleUrls, openInstrumentSampleCache } from "./sampleCache.ts";

/** A browser has six connections to a server: the user's own requests need some while sounds are on their way. */
const SAMPLE_PREFETCH_CONCURRENCY = 3;
/** Before the second pass and before the third, each moved by chance so that a crowd of studios spreads out. */
const SAMPLE_PREFETCH_RETRY_DELAYS_MS = [250, 750];
const SAMPLE_PREFETCH_JITTER_MS = 120;

export interface PrefetchOptions {
  /** All of the instrument's files when absent. */
  readonly samplePaths?: readonly string[];
  readonly signal?: AbortSignal;
  readonly onProgress?: (completed: number, total: number) => void;
}

/** Downloads what the sample cache doesn't hold yet. The bytes are those of all the files, also of earlier ones. */
export async function prefetchInstrumentSamples(
  instrumentId: string,
  { samplePaths, signal, onProgress }: PrefetchOptions = {},
): Promise<{ readonly bytesStored: number; readonly sampleCount: number }> {
  const urls = await instrumentSampleUrls(instrumentId, samplePaths);
  if (urls.length === 0) throw new Error(`No samples found for ${instrumentId} in manifest`);
  const cache = await openInstrumentSampleCache();
  let completed = 0;
  let bytesStored = 0;

  async function pass(missing: readonly string[]): Promise<readonly FailedDownload[]> {
    const failed: FailedDownload[] = [];
    await runWithConcurrency(missing, SAMPLE_PREFETCH_CONCURRENCY, async (url) => {
      throwIfAborted(signal);
      try {
        const size = await cacheSampleUrl(cache, url, signal);
        bytesStored += size;
      } catch (error) {
        if (isAbort(error)) throw error;
        failed.push({ url, reason: errorMessageOf(error, "Unknown error") });
        return;
      }
      completed += 1;
      onProgress?.(completed, urls.length);
    });
    return failed;
  }

  let failed = await pass(urls);
  for (const delay of SAMPLE_PREFETCH_RETRY_DELAYS_MS) {
    if (failed.length === 0) break;
    throwIfAborted(signal);
    await sleep(delay + Math.round((Math.random() * 2 - 1) * SAMPLE_PREFETCH_JITTER_MS));
    failed = await pass(failed.map(({ url }) => url));
  }
  if (failed.length > 0) {
    const list = failed.map(({ url, reason }) => `${url} (${reason})`).join(", ");
    throw new Error(`Failed to prefetch ${failed.length}/${urls.length} samples for ${instrumentId}: ${list}`);
  }
  return { bytesStored, sampleCount: urls.length };
}

interface FailedDownload {
  readonly url: string;
  readonly reason: string;
}

/** Answers the file's size. */
async function cacheSampleUrl(cache: Cache, url: string, signal: AbortSignal | undefined): Promise<number> {
  const address = sampleFileAddress(url);
  const cached = await cache.match(address);
  if (cached) return (await cached.blob()).size;
  const response = await fetch(address, { signal });
  if (!response.ok) throw new Error(`Failed to fetch ${url}: ${response.status}`);
  const [{ size }] = await Promise.all([response.clone().blob(), cache.put(address, response)]);
  return size;
}

async function runWithConcurrency<Item>(
  items: readonly Item[],
  limit: number,
  run: (item: Item) => Promise<void>,
): Promise<void> {
  const rest = items.values();
  const work = async () => {
    for (const item of rest) await run(item);
  };
  await Promise.all(Array.from({ length: Math.min(limit, items.length) }, work));
}

export const installAborted = (): DOMException => new DOMException("Install aborted", "AbortError");

const isAbort = (error: unknown): boolean => error instanceof Error && error.name === "AbortError";

export function throwIfAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw installAborted();
}

const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
