import { relativeSamplePath } from "../manifest/instrumentAddresses.ts";

const DECODED_SAMPLE_RATE = 48_000;

let context: BaseAudioContext | null = null;

/** One for the whole page. It plays nothing, and so holds no sound card and needs no gesture of the user. */
export function getSampleDecodingContext(): BaseAudioContext {
  if (!context || context.state === "closed") {
    if (!globalThis.OfflineAudioContext) throw new Error("AudioContext is required to decode instrument samples");
    context = new OfflineAudioContext({ length: 1, sampleRate: DECODED_SAMPLE_RATE });
  }
  return context;
}

/** The decoder takes its bytes away from their owner, so it gets a copy. */
export const decodeSampleBytes = async (bytes: ArrayBuffer): Promise<AudioBuffer> =>
  getSampleDecodingContext().decodeAudioData(bytes.slice(0));

/** Reads a file of an installed instrument. */
export type SampleFetcher = (instrumentId: string, samplePath: string) => Promise<Response>;

export const fetchAndDecodeSample = async (...sample: Parameters<typeof fetchSampleBytes>): Promise<AudioBuffer> =>
  decodeSampleBytes(await fetchSampleBytes(...sample));

/** An address that isn't in the library is asked for as it is. */
export async function fetchSampleBytes(
  fetchSample: SampleFetcher,
  instrumentId: string,
  url: string,
  path = relativeSamplePath(url),
): Promise<ArrayBuffer> {
  const response = path ? await fetchSample(instrumentId, path) : await fetch(url);
  if (!response.ok) throw new Error(`Failed to fetch sample buffer: ${url}`);
  return response.arrayBuffer();
}
