import { fetchInstalledSample } from "../installs/fetchInstalledSample.ts";
import { fetchAndDecodeSample } from "./decodeSamples.ts";

/** One sample of an installed instrument, ready to play or to draw. */
export const fetchInstalledSampleBuffer = (
  instrumentId: string,
  url: string,
  samplePath?: string,
): Promise<AudioBuffer> => fetchAndDecodeSample(fetchInstalledSample, instrumentId, url, samplePath);
