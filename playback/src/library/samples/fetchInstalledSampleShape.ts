import { oggPages } from "@corvane/agent";
import { fetchInstalledSample } from "../installs/fetchInstalledSample.ts";
import { decodeSampleBytes, fetchSampleBytes } from "./decodeSamples.ts";

/** What there is to know of a sound without its waveform, which only the host needs. */
export interface SampleShape {
  /** In frames. */
  readonly length: number;
  readonly sampleRate: number;
}

/** Fails for a damaged file. */
export async function fetchInstalledSampleShape(instrumentId: string, url: string): Promise<SampleShape> {
  const file = await fetchSampleBytes(fetchInstalledSample, instrumentId, url);
  return vorbisShape(file) ?? decodeSampleBytes(file);
}

const VORBIS = "\x01vorbis";
const RATE_PLACE = 12;

/** Browsers lose the end of a short Ogg file and refuse the shortest, so each says itself how long it is. */
function vorbisShape(file: ArrayBuffer): SampleShape | undefined {
  const data = new DataView(file);
  const pages = [...oggPages(data)];
  const [first, last] = [pages.at(0), pages.at(-1)];
  if (!first || !last) return undefined;
  const codec = new TextDecoder("latin1").decode(file.slice(first.bodyStart, first.bodyStart + VORBIS.length));
  if (codec !== VORBIS) return undefined;
  if (!last.frameCount || last.end !== file.byteLength) throw new Error("The sample's file is damaged");
  return { length: last.frameCount, sampleRate: data.getUint32(first.bodyStart + RATE_PLACE, true) };
}
