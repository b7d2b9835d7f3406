import type { Peaks } from "../../arrangement/index.ts";

const SOURCE_PEAK_CACHE_CAPACITY = 24;
const MAX_COLUMNS = 512;
const SYNTHETIC_COLUMNS = 140;

export interface SourcePreview {
  readonly peaks: Peaks | null;
  /** "synthetic": there are no samples, and so nothing to show of them. */
  readonly status: "idle" | "loading" | "ready" | "unavailable" | "synthetic";
}

export const NO_PEAKS: Pick<SourcePreview, "peaks"> = { peaks: null };
export const UNAVAILABLE: SourcePreview = { peaks: null, status: "unavailable" };
export const readyPreview = (peaks: Peaks): SourcePreview => ({ peaks, status: "ready" });

const peaksByKey = new Map<string, Peaks>();
const loading = new Map<string, Promise<SourcePreview>>();

export const cachedSourcePeaks = (key: string): Peaks | undefined => peaksByKey.get(key);

/** The preview of a decoded sound, kept for when it is shown again. The oldest makes room for it. */
export function keepSourcePeaks(key: string, buffer: DecodedSound): SourcePreview {
  const peaks = reducePeaks(buffer);
  peaksByKey.delete(key);
  peaksByKey.set(key, peaks);
  const [oldest] = peaksByKey.size > SOURCE_PEAK_CACHE_CAPACITY ? peaksByKey.keys() : [];
  if (oldest !== undefined) peaksByKey.delete(oldest);
  return readyPreview(peaks);
}

/** Decoding costs: who asks for the same while it runs gets the same answer. */
export function shareSourceLoad(key: string, load: () => Promise<SourcePreview>): Promise<SourcePreview> {
  const running = loading.get(key);
  if (running) return running;
  const started = load().finally(() => loading.delete(key));
  loading.set(key, started);
  return started;
}

type DecodedSound = Pick<AudioBuffer, "length" | "numberOfChannels" | "getChannelData">;

/** At most 512 columns, of all channels together. */
export function reducePeaks(buffer: DecodedSound): Peaks {
  const { length, numberOfChannels } = buffer;
  if (length === 0) return { min: [0], max: [0] };
  const channels = Array.from({ length: numberOfChannels }, (_, channel) => buffer.getChannelData(channel));
  const blockSize = Math.ceil(length / MAX_COLUMNS);
  const columns = Math.ceil(length / blockSize);
  const peaks = { min: new Array<number>(columns).fill(0), max: new Array<number>(columns).fill(0) };
  for (let frame = 0; frame < length; frame++) {
    const column = Math.floor(frame / blockSize);
    let sum = 0;
    for (const samples of channels) sum += samples[frame] ?? 0;
    const value = sum / numberOfChannels;
    if (value < peaks.min[column]!) peaks.min[column] = value;
    if (value > peaks.max[column]!) peaks.max[column] = value;
  }
  return peaks;
}

/** Stands for a sound that is made while it plays: a wave that fades away. */
export const SYNTHETIC_PREVIEW_PEAKS: Peaks = fadingWave();

function fadingWave(): Peaks {
  const values = Array.from({ length: SYNTHETIC_COLUMNS }, (_, column) => {
    const at = column / (SYNTHETIC_COLUMNS - 1);
    const wave = Math.sin(18 * Math.PI * at) * Math.exp(-1.6 * at);
    const height = 0.86 * Math.abs(wave) + 0.03;
    return wave >= 0 ? height : -height;
  });
  return { min: values.map((value) => Math.min(0, value)), max: values.map((value) => Math.max(0, value)) };
}
