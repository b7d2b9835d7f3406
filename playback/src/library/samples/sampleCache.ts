import { desktopBridge } from "@corvane/page/desktop";
import { relativeSamplePath, remoteSampleUrl, sampleFileAddress } from "../manifest/instrumentAddresses.ts";
import { findManifestInstrument } from "../manifest/instrumentManifest.ts";
import { sampleFilePaths } from "../manifest/sampleEntry.ts";

/** Sample files as the library sent them, each under its own address. They outlast the page. */
export const INSTRUMENT_SAMPLE_CACHE_NAME = "ravo-instruments-cache";

export const openInstrumentSampleCache = (): Promise<Cache> => caches.open(INSTRUMENT_SAMPLE_CACHE_NAME);

export async function cachedSampleResponse(path: string): Promise<Response | undefined> {
  return (await openInstrumentSampleCache()).match(sampleFileAddress(remoteSampleUrl(path)));
}

/** The addresses of the given files, or else of all that the library lists for the instrument. */
export async function instrumentSampleUrls(
  instrumentId: string,
  paths?: readonly string[],
): Promise<readonly string[]> {
  if (paths && paths.length > 0) return paths.map(remoteSampleUrl);
  const samples = (await findManifestInstrument(instrumentId))?.samples ?? [];
  return [...new Set(samples.flatMap(sampleFilePaths))].map(remoteSampleUrl);
}

export async function areInstrumentSamplesCached(instrumentId: string, paths?: readonly string[]): Promise<boolean> {
  const urls = await instrumentSampleUrls(instrumentId, paths);
  const cache = await openInstrumentSampleCache();
  for (const url of urls) if (!(await cache.match(sampleFileAddress(url)))) return false;
  return urls.length > 0;
}

export async function deleteCachedInstrumentSamples(instrumentId: string, paths?: readonly string[]): Promise<void> {
  const urls = await instrumentSampleUrls(instrumentId, paths);
  // The audio host has copies of those that it has played, under either form of their names.
  const copies = new Set(
    urls.flatMap((url) => [url, sampleFileAddress(url)]).flatMap((url) => relativeSamplePath(url) ?? []),
  );
  const forgotten = await desktopBridge()?.audioSidecar?.forgetInstrumentSampleCache([...copies]);
  if (forgotten?.ok === false) throw new Error(forgotten.error.message);
  const cache = await openInstrumentSampleCache();
  await Promise.all(urls.map((url) => cache.delete(sampleFileAddress(url))));
}

export async function cachedInstrumentBytes(instrumentId: string): Promise<number> {
  const urls = await instrumentSampleUrls(instrumentId);
  const cache = await openInstrumentSampleCache();
  const sizes = urls.map(async (url) => (await (await cache.match(sampleFileAddress(url)))?.blob())?.size ?? 0);
  return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0);
}
