import type { SynthCuratedSource } from "@corvane/sound-catalog";
import { localInstrumentBaseUrl, pageServedFromFile, remoteSampleUrl } from "../manifest/instrumentAddresses.ts";
import { cachedSampleResponse } from "./sampleCache.ts";

const PATIENCE_MS = 4000;
/** Play asks for one sample after the other, and would wait for a silent library at each of them. */
const RESPITE_MS = 10_000;
let silentUntil = 0;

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
    () => download(remoteSampleUrl(relativePath)),
  ];
  for (const read of places) {
    const bytes = await read()
      .then(bytesOf)
      .catch(() => undefined);
    if (bytes) return bytes;
  }
  return undefined;
}

/** A network that falls silent lets a download hang for minutes, and Play would wait for it. A slow one may take its time. */
async function download(url: string): Promise<Response> {
  if (performance.now() < silentUntil) throw new Error("The instrument library doesn't answer");
  const silence = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const hear = () => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      silentUntil = performance.now() + RESPITE_MS;
      silence.abort();
    }, PATIENCE_MS);
  };
  const heard = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
    transform(bytes, rest) {
      hear();
      rest.enqueue(bytes);
    },
  });
  try {
    hear();
    const response = await fetch(url, { signal: silence.signal });
    hear();
    if (!response.ok) return response;
    return new Response(await new Response(response.body?.pipeThrough(heard)).bytes());
  } finally {
    clearTimeout(timer);
  }
}

/** A missing file is also answered with a body. */
async function bytesOf(response: Response | undefined): Promise<Uint8Array<ArrayBuffer> | undefined> {
  if (!response?.ok) return undefined;
  const bytes = await response.bytes();
  return bytes.length > 0 ? bytes : undefined;
}
