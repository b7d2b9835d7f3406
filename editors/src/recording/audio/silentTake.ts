import type { SampleFilePeaks } from "@corvane/agent";
import { readPeakCacheFromBridge } from "../../arrangement/waveform/peakCache.ts";

/** -60 dB: the noise of an input to which nothing is connected, or whose microphone is switched off. */
const SILENCE = 0.001;

const SILENT_TAKE =
  "The recording is silent: no sound came in. Check the microphone or cable, and the audio input in Settings, Recording. " +
  "Of a sound card with many inputs, only the first two are recorded.";

const isSilent = ({ min, max }: SampleFilePeaks): boolean =>
  max.every((highest, column) => Math.max(highest, -min[column]!) < SILENCE);

/** What is to be said of a take in which nothing is heard: who plays doesn't notice, since the input isn't always monitored. */
export const silentTake = (peaks: SampleFilePeaks | null): string | null =>
  peaks && isSilent(peaks) ? SILENT_TAKE : null;

/** The same for whoever doesn't have the take's outline. */
export async function readSilentTake(contentHash: string): Promise<string | null> {
  const picture = await readPeakCacheFromBridge(contentHash);
  return silentTake(picture.ok ? picture.entry : null);
}
