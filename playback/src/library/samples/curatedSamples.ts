import type { SynthCuratedSource } from "@corvane/sound-catalog";
import { localInstrumentBaseUrl, pageServedFromFile, remoteSampleUrl } from "../manifest/instrumentAddresses.ts";
import { cachedSampleResponse } from "./sampleCache.ts";

const PATIENCE_MS = 4000;

/** The file of a sample that an oscillator can play: downloaded before, or beside the page, or else from the library. */
export async function fetchCuratedSynthSampleBytes({
  asset: { relativePath },
}: {
  readonly asset: Pick<SynthCuratedSource["asset"], "relativePath">;
}): Promise<Uint8Array<ArrayBuffer> | undefined> {
  const local = localInstrumentBaseUrl();
  const besidePage = [
    () => fetch(local + relativePath),
    () => fetch(local + relativePath.replace(/^og-multisampled\//, "")),
  ];
  const places = [
    () => cachedSampleResponse(relativePath),
    // A server that gives out the page has no instruments beside it, and each question would be an error in the log.
    ...(pageServedFromFile() ? besidePage : []),
    () => fetchAnswered(remoteSampleUrl(relativePath)),
  ];
  for (const read of places) {
    const bytes = await read().then(bytesOf, () => undefined);
    if (bytes) return bytes;
  }
  return undefined;
}

/** A network that leads nowhere lets a request hang for minutes, and Play would wait for it. An answer may take its time. */
async function fetchAnswered(url: string): Promise<Response> {
  const unanswered = new AbortController();
  const timer = setTimeout(() => unanswered.abort(), PATIENCE_MS);
  return fetch(url, { signal: unanswered.signal }).finally(() => clearTimeout(timer));
}

/** A missing file is also answered with a body. */
async function bytesOf(response: Response | undefined): Promise<Uint8Array<ArrayBuffer> | undefined> {
  if (!response?.ok) return undefined;
  const bytes = await response.bytes();
  return bytes.length > 0 ? bytes : undefined;
}
