/*
 * Looks up built-in samples by id and brings their files to the host. An oscillator's source and
 * the download address come straight from the catalog, while materializing goes through a callback
 * that asks the host for a path and, if need be, hands it the bytes.
 */
import type { AudioSidecarIpcResult, InstrumentSampleFile } from "@corvane/agent";
import {
  curatedSynthSampleReference,
  getSynthCuratedSource,
  type SynthCuratedSource,
  type SynthOscillatorSampleSource,
} from "@corvane/sound-catalog";
import { fetchCuratedSynthSampleBytes, remoteSampleUrl } from "../../library/index.ts";

/** What an oscillator needs to play a built-in sample. */
export function curatedSynthSampleSource(id: string): SynthOscillatorSampleSource {
  const source = getSynthCuratedSource(id);
  // Here an unknown id is an error; the lookup of the address below answers undefined instead, and
  // the buffer registry then registers nothing.
  if (!source) throw new Error(`Unknown curated synth sample: ${id}`);
  const { rootMidiNote, pitchTracking, fadeInMs, fadeOutMs, playbackMode } = source;
  const sampleRef = curatedSynthSampleReference(id);
  return { mode: "sample", sampleRef, rootMidiNote, pitchTracking, fadeInMs, fadeOutMs, playbackMode };
}

export function curatedSynthSampleUrl(id: string): string | undefined {
  const source = getSynthCuratedSource(id);
  return source ? remoteSampleUrl(source.asset.relativePath) : undefined;
}

type MaterializeSample = (
  sample: InstrumentSampleFile,
) => Promise<AudioSidecarIpcResult<{ readonly absolutePath: string }>>;

/** Where the host can read a built-in sample. It is downloaded the first time; nothing while that can't be done. */
export async function materializeCuratedSynthSample(
  source: SynthCuratedSource,
  materialize: MaterializeSample,
): Promise<string | undefined> {
  const relativeSamplePath = curatedSynthCachePath(source);
  // Asked without bytes, the host can only answer for a copy it already has. Any failure counts as
  // having none and leads to the download, after which the same path is sent with the bytes.
  const known = await materialize({ relativeSamplePath });
  if (known.ok) return known.data.absolutePath;
  const bytes = await fetchCuratedSynthSampleBytes(source);
  if (!bytes) return undefined;
  const written = await materialize({ relativeSamplePath, bytes });
  return written.ok ? written.data.absolutePath : undefined;
}

/** Where the host keeps its copy. */
export const curatedSynthCachePath = ({ asset: { contentHash, relativePath } }: SynthCuratedSource): string =>
  `synth-curated/${contentHash}/${relativePath.split("/").at(-1)}`;
