import {
  cachedSampleResponse,
  decodeSampleBytes,
  fetchCuratedSynthSampleBytes,
  getSampleDecodingContext,
} from "@corvane/playback/library";
import { getSynthCuratedSource } from "@corvane/sound-catalog";

interface SynthSampleRequest {
  readonly sampleId: string;
  /** Below the folder of instrument samples. */
  readonly relativePath: string;
  readonly url: string;
  readonly startMs?: number;
  readonly endMs?: number;
}

/** What an oscillator plays of a sample. */
export async function loadSynthSampleBuffer(request: SynthSampleRequest): Promise<AudioBuffer> {
  return trimAudioBufferMs(await decodedSample(request), request.startMs, request.endMs);
}

/** The last one is kept: while its start or end is dragged, each step asks for another part of the same file. */
let latest: { readonly url: string; readonly buffer: Promise<AudioBuffer> } | null = null;

function decodedSample({ sampleId, relativePath, url }: SynthSampleRequest): Promise<AudioBuffer> {
  if (latest?.url === url) return latest.buffer;
  const sample = { url, buffer: fetchSynthSampleBytes(sampleId, relativePath, url).then(decodeSampleBytes) };
  latest = sample;
  sample.buffer.catch(() => {
    if (latest === sample) latest = null;
  });
  return sample.buffer;
}

export async function fetchSynthSampleBytes(sampleId: string, relativePath: string, url: string): Promise<ArrayBuffer> {
  const curated = getSynthCuratedSource(sampleId);
  if (curated) {
    const bytes = await fetchCuratedSynthSampleBytes(curated);
    if (!bytes) throw new Error(`Failed to fetch curated synth sample: ${sampleId}`);
    return bytes.slice().buffer;
  }
  const cached = await cachedSampleResponse(relativePath);
  if (cached?.ok) return cached.arrayBuffer();
  const response = await fetch(url);
  if (!response.ok) throw new Error(`Failed to fetch synth sample: ${url} (${response.status})`);
  return response.arrayBuffer();
}

/** Without anything to cut off, the buffer itself. An end before the start leaves one silent frame. */
export function trimAudioBufferMs(buffer: AudioBuffer, startMs = 0, endMs = 0): AudioBuffer {
  const frameAt = (ms: number) => Math.floor((ms / 1000) * buffer.sampleRate);
  const start = Math.max(0, frameAt(startMs));
  const end = endMs > 0 ? Math.min(buffer.length, frameAt(endMs)) : buffer.length;
  if (start === 0 && end === buffer.length) return buffer;
  const { numberOfChannels, sampleRate } = buffer;
  const length = Math.max(1, end - start);
  const trimmed = getSampleDecodingContext().createBuffer(numberOfChannels, length, sampleRate);
  for (let channel = 0; channel < numberOfChannels; channel++) {
    trimmed.copyToChannel(buffer.getChannelData(channel).subarray(start, Math.max(start, end)), channel);
  }
  return trimmed;
}
