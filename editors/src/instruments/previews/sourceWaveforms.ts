/*
 * Gives components the waveform of a curated sample, of a preset or of a project sound. The first
 * two are loaded here: calls for the same key share one load, which takes kept peaks or else
 * decodes the sound, and useNewestAnswer shows the outcome. Project sounds come from the
 * arrangement's peak cache, and here they are just cut to the part that is played. A fetch or
 * decoding that fails is logged and shown as "unavailable".
 */
import { normalizeInstrumentDisplayId } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { fetchInstalledSampleBuffer, instrumentInstallService, resolvePreviewSample } from "@corvane/playback/library";
import { curatedSynthSampleUrl } from "@corvane/playback/sampler";
import { getSynthCuratedSource, isSyntheticPresetId, type SynthSampleReference } from "@corvane/sound-catalog";
import { useCallback, useMemo } from "react";
import { type PeakCacheView, peakColumnCount, slicePeaksForRange, usePeakCacheEntry } from "../../arrangement/index.ts";
import { loadSynthSampleBuffer } from "./loadSynthSampleBuffer.ts";
import {
  cachedSourcePeaks,
  keepSourcePeaks,
  NO_PEAKS,
  readyPreview,
  type SourcePreview,
  shareSourceLoad,
  UNAVAILABLE,
} from "./sourcePeaks.ts";
import { useNewestAnswer } from "./useNewestAnswer.ts";

/** The part of a sample that is played. */
interface SampleTrim {
  readonly startMs?: number;
  readonly endMs?: number;
}

const SYNTHETIC: SourcePreview = { peaks: null, status: "synthetic" };

function loadSynthSampleWaveform(sampleId: string, { startMs, endMs }: SampleTrim = {}): Promise<SourcePreview> {
  // The trim belongs to the key, since another part of the same sample has other peaks. Sample "x"
  // from 100 ms without an end gives "synth-sample:x:100:full".
  const key = `synth-sample:${sampleId}:${startMs ?? 0}:${endMs ?? "full"}`;
  return shareSourceLoad(key, async () => {
    const url = curatedSynthSampleUrl(sampleId);
    const source = getSynthCuratedSource(sampleId);
    if (!source || !url) return UNAVAILABLE;
    const known = cachedSourcePeaks(key);
    if (known) return readyPreview(known);
    try {
      const { relativePath } = source.asset;
      return keepSourcePeaks(key, await loadSynthSampleBuffer({ sampleId, relativePath, url, startMs, endMs }));
    } catch (error) {
      pageLogger.warn("[SynthSampleWaveform] Failed to decode sample preview", error);
      return UNAVAILABLE;
    }
  });
}

/** The sample that stands for a preset: of those that it plays, the nearest to the note. */
async function loadInstrumentSourceWaveform(id: string, targetNote?: number): Promise<SourcePreview> {
  const presetId = normalizeInstrumentDisplayId(id);
  if (isSyntheticPresetId(presetId)) return SYNTHETIC;
  // Two keys are at work: loads are shared by what was asked for, such as "p:midi:40", while peaks
  // are kept under the cacheKey of the sample that was resolved.
  return shareSourceLoad(targetNote === undefined ? presetId : `${presetId}:midi:${targetNote}`, async () => {
    try {
      const preview = await resolvePreviewSample(presetId, targetNote);
      if (!preview) return UNAVAILABLE;
      const { instrumentId, sample, samplePath, cacheKey } = preview;
      // The install state is read after hydrate has finished. A preset that isn't installed is
      // "unavailable" and isn't fetched; the hook's subscription asks again when installs change.
      await instrumentInstallService.hydrate();
      if (!instrumentInstallService.isInstalled(instrumentId)) return UNAVAILABLE;
      const known = cachedSourcePeaks(cacheKey);
      if (known) return readyPreview(known);
      return keepSourcePeaks(cacheKey, await fetchInstalledSampleBuffer(instrumentId, sample.url, samplePath));
    } catch (error) {
      pageLogger.warn("[InstrumentSourceWaveform] Failed to decode sample preview", error);
      return UNAVAILABLE;
    }
  });
}

function useSynthSampleWaveform(sampleId: string | null, { startMs, endMs }: SampleTrim = {}): SourcePreview {
  // Depends on the two numbers and not on the trim object, which may be new in each render. A new
  // callback makes useNewestAnswer ask again, so an unstable one would keep on asking.
  const load = useCallback((id: string) => loadSynthSampleWaveform(id, { startMs, endMs }), [startMs, endMs]);
  return useNewestAnswer(sampleId, load, NO_PEAKS);
}

/** Appears by itself when the instrument has been downloaded. */
export function useInstrumentSourceWaveform(presetId: string | null, targetNote?: number): SourcePreview {
  // The key stays the same when only the note changes; it is the new callback that brings about
  // another request.
  const load = useCallback((id: string) => loadInstrumentSourceWaveform(id, targetNote), [targetNote]);
  return useNewestAnswer(presetId, load, NO_PEAKS, instrumentInstallService.subscribe);
}

/** A sound of the project, by the hash of its file. */
export function useAssetSampleWaveform(
  contentHash: string | null | undefined,
  { startMs, endMs }: SampleTrim = {},
): SourcePreview {
  const view = usePeakCacheEntry(contentHash);
  // As long as hash, view and trim stay the same, callers get the same preview object. Without a
  // hash the preview is "idle", whatever the view says.
  return useMemo(
    () => (contentHash ? assetPreview(view, { startMs, endMs }) : { peaks: null, status: "idle" }),
    [contentHash, view, startMs, endMs],
  );
}

export function assetPreview({ entry, status }: PeakCacheView, { startMs = 0, endMs }: SampleTrim): SourcePreview {
  // There is a hash at this point, so an idle entry counts as one that is still to come.
  if (status === "idle" || status === "loading") return { peaks: null, status: "loading" };
  if (status !== "ready" || !entry || entry.durationSeconds <= 0) return UNAVAILABLE;
  // Milliseconds become seconds here. For a sound of 4 s, a trim from 500 to 2000 gives start 0.5
  // and length 1.5; without an end the length is 3.5. An end at or before the start leaves no
  // length and so no waveform.
  const start = Math.max(0, startMs / 1000);
  const length = (endMs === undefined ? entry.durationSeconds : endMs / 1000) - start;
  if (length <= 0) return UNAVAILABLE;
  const peaks = slicePeaksForRange(entry, entry.durationSeconds, start, length);
  return peakColumnCount(peaks) > 0 ? readyPreview(peaks) : UNAVAILABLE;
}

/** Whatever an oscillator plays. A sample that only a preset holds has no waveform. */
export function useSampleSourceWaveform(
  reference: SynthSampleReference | null | undefined,
  trim?: SampleTrim,
): SourcePreview {
  // Both hooks run in every render, as React demands, and the one that doesn't apply gets null and
  // stays idle. With no reference, or with one of another kind, the idle curated preview is
  // returned.
  const curated = useSynthSampleWaveform(reference?.kind === "curated" ? reference.sourceId : null, trim);
  const asset = useAssetSampleWaveform(reference?.kind === "projectAsset" ? reference.asset.contentHash : null, trim);
  return reference?.kind === "projectAsset" ? asset : curated;
}
