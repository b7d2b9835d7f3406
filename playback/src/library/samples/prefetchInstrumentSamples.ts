import { errorMessageOf } from "@corvane/page/log";
import { sleep } from "@corvane/page/time";
import { sampleFileAddress } from "../manifest/instrumentAddresses.ts";
import { instrumentSampleUrls, openInstrumentSampleCache } from "./sampleCache.ts";

/** A browser has six connections to a server: the user's own requests need some while sounds are on their way. */
const SAMPLE_PREFETCH_CONCURRENCY = 3;
/** Those of all downloads together: a song from elsewhere may bring a dozen instruments at once. */
let freeConnections = SAMPLE_PREFETCH_CONCURRENCY;
const waiting: (() => void)[] = [];
/** Before the second pass and before the third, each moved by chance so that a crowd of studios spreads out. */
const SAMPLE_PREFETCH_RETRY_DELAYS_MS = [250, 750];
const SAMPLE_PREFETCH_JITTER_MS = 120;
/** A connection can stay open long after the network has gone. Who waits for the download would wait for ever. */
const LONGEST_SILENCE_MS = 120_000;

interface PrefetchOptions {
  /** All of the instrument's files when absent. */
  readonly samplePaths?: readonly string[];
  readonly signal?: AbortSignal;
  readonly onProgress?: (completed: number, total: number) => void;
}

/** Downloads what the sample cache doesn't hold yet. The bytes are those of all the files, also of earlier ones. */
export async function prefetchInstrumentSamples(
  instrumentId: string,
  options: PrefetchOptions = {},
): Promise<{ readonly bytesStored: number; readonly sampleCount: number }> {
  const silence = watchSilence();
  const signals = [silence.signal, options.signal].filter((signal) => signal !== undefined);
  try {
    return await prefetch(instrumentId, options, AbortSignal.any(signals));
  } finally {
    silence.stop();
  }
}

async function prefetch(
  instrumentId: string,
  { samplePaths, onProgress }: PrefetchOptions,
  signal: AbortSignal,
): Promise<{ readonly bytesStored: number; readonly sampleCount: number }> {
  const urls = await instrumentSampleUrls(instrumentId, samplePaths);
  if (urls.length === 0) throw new Error(`No samples found for ${instrumentId} in manifest`);
  const cache = await openInstrumentSampleCache();
  let completed = 0;
  let bytesStored = 0;

  async function pass(missing: readonly string[]): Promise<readonly FailedDownload[]> {
    const failed: FailedDownload[] = [];
    await runWithConcurrency(missing, SAMPLE_PREFETCH_CONCURRENCY, async (url) => {
      signal.throwIfAborted();
      try {
        const size = await withConnection(() => cacheSampleUrl(cache, url, signal));
        bytesStored += size;
      } catch (error) {
        signal.throwIfAborted();
        const isDiskFull = error instanceof Error && error.name === "QuotaExceededError";
        failed.push({ url, reason: errorMessageOf(error, "Unknown error"), isDiskFull });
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
    signal.throwIfAborted();
    await sleep(delay + Math.round((Math.random() * 2 - 1) * SAMPLE_PREFETCH_JITTER_MS));
    failed = await pass(failed.map(({ url }) => url));
  }
  if (failed.length > 0) {
    const list = failed.map(({ url, reason }) => `${url} (${reason})`).join(", ");
    // The browser has words of its own for a full disk; these are the ones that everybody else looks for.
    const cause = failed.some(({ isDiskFull }) => isDiskFull) ? "ENOSPC: " : "";
    throw new Error(`${cause}Failed to prefetch ${failed.length}/${urls.length} samples for ${instrumentId}: ${list}`);
  }
  return { bytesStored, sampleCount: urls.length };
}

interface FailedDownload {
  readonly url: string;
  readonly reason: string;
  readonly isDiskFull: boolean;
}

/** Of each download, what begins its wait for the library anew. */
const silences = new Set<() => void>();

/** Ends a download when nothing more arrives, for any of them: it may only be waiting for the others' connections. */
function watchSilence() {
  const controller = new AbortController();
  const end = () => controller.abort(new Error("The instrument library has stopped answering"));
  let timer = setTimeout(end, LONGEST_SILENCE_MS);
  const interrupt = () => {
    clearTimeout(timer);
    timer = setTimeout(end, LONGEST_SILENCE_MS);
  };
  silences.add(interrupt);
  return {
    signal: controller.signal,
    stop() {
      silences.delete(interrupt);
      clearTimeout(timer);
    },
  };
}

/** Answers the file's size. */
async function cacheSampleUrl(cache: Cache, url: string, signal: AbortSignal): Promise<number> {
  const address = sampleFileAddress(url);
  const cached = await cache.match(address);
  if (cached) return (await cached.blob()).size;
  const response = await fetch(address, { signal });
  if (!response.ok) throw new Error(`Failed to fetch ${url}: ${response.status}`);
  let size = 0;
  const counter = new WritableStream<Uint8Array>({
    write({ length }) {
      size += length;
      for (const interrupt of silences) interrupt();
    },
  });
  await Promise.all([response.clone().body?.pipeTo(counter), cache.put(address, response)]);
  return size;
}

async function withConnection<Answer>(run: () => Promise<Answer>): Promise<Answer> {
  if (freeConnections > 0) freeConnections -= 1;
  else await new Promise<void>((resolve) => waiting.push(resolve));
  try {
    return await run();
  } finally {
    const next = waiting.shift();
    if (next) next();
    else freeConnections += 1;
  }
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

export function throwIfAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw installAborted();
}
