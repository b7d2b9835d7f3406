/*
 * Collects the layers, sample handles and one-shots that a track's notes need. The notes become
 * plan notes, the instrument adds release notes to them, and each distinct note key is then worked
 * out once, in turn. The returned maps use that same key, so whoever reads them must build it with
 * samplerLayerNoteKey.
 */
import type { PlaybackSampleHandleRef } from "@corvane/agent";
import type { PlaybackNote } from "../../host/transport/playbackControls.ts";
import { warnReleaseSampleUnavailable } from "../../sampler/hostSamples/releaseSampleWarning.ts";
import type {
  CapturedSamplerLayer,
  MultisampledInstrument,
  SamplerOneShot,
  SamplerPlanNote,
  SamplerPlanReleaseNote,
} from "../../sampler/instrument/multisampledInstrument.ts";
import type { SamplerPlanLayer } from "../../sampler/instrument/noteLayers.ts";
import type { CapturedSampler } from "../build/capturedResources.ts";
import { samplerLayerNoteKey } from "../build/noteSounds.ts";
import { samplerPlanNote } from "../build/samplerLanes.ts";

interface SamplerCapture {
  readonly instrument: MultisampledInstrument;
  readonly presetId: string;
  readonly notes: readonly PlaybackNote[];
  readonly isDynamicsAutomated: boolean;
  /** Where the render finds the layer's file. */
  handleOf(
    layer: CapturedSamplerLayer,
    note: SamplerPlanNote,
  ): PlaybackSampleHandleRef | Promise<PlaybackSampleHandleRef>;
  noLayerError(note: { readonly pitch: number }): Error;
}

/** What a track's sampler plays in an offline render. Notes can do without the sound of their key going up. */
export async function captureSampler(capture: SamplerCapture): Promise<CapturedSampler> {
  const { instrument, presetId, handleOf, noLayerError } = capture;
  // Keyed by buffer id, so a file that several layers share is listed once.
  const handles = new Map<number, PlaybackSampleHandleRef>();
  const layersByNoteKey = new Map<string, readonly SamplerPlanLayer[]>();
  const oneShotsByNoteKey = new Map<string, SamplerOneShot>();
  // Remembered so that a failed release is neither tried nor warned about again for later notes
  // with the same key.
  const failedReleases = new Set<string>();
  const notes = capture.notes.map((note) => samplerPlanNote(note, capture.isDynamicsAutomated));
  for (const note of instrument.withSamplerPlanReleaseNotes(notes)) {
    const key = samplerLayerNoteKey(note);
    if (layersByNoteKey.has(key) || failedReleases.has(key)) continue;
    // A pitch outside the range is stored as an empty list and stays silent, whereas a pitch
    // inside it without layers is an error.
    if (instrument.isOutsideSampleRange(note.pitch)) {
      layersByNoteKey.set(key, []);
      continue;
    }
    try {
      const layers = instrument.captureSamplerPlanLayersForNote(note);
      // Thrown inside the try, so that for a release note it ends as a warning.
      if (layers.length === 0) throw noLayerError(note);
      const found: SamplerPlanLayer[] = [];
      for (const captured of layers) {
        const handle = await handleOf(captured, note);
        handles.set(handle.bufferId, handle);
        found.push({ ...captured.layer, bufferId: handle.bufferId });
      }
      // Stored only once every layer has its handle, so a failure halfway leaves no partial list.
      layersByNoteKey.set(key, found);
    } catch (error) {
      // Only release notes may fail; for any other note the whole capture is rejected.
      if (!note.release) throw error;
      failedReleases.add(key);
      warnReleaseSampleUnavailable(instrument.samplerPlanReleaseAssetKey(note as SamplerPlanReleaseNote), error);
    }
    // Also reached after a failed release, which can therefore still have a one-shot without
    // layers.
    const oneShot = instrument.samplerPlanOneShot(note);
    if (oneShot) oneShotsByNoteKey.set(key, oneShot);
  }
  return { presetId, sampleHandles: [...handles.values()], layersByNoteKey, oneShotsByNoteKey };
}
