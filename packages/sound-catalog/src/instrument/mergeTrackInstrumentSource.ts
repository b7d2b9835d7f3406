import { fieldsOf } from "../fields.ts";
import { isRecord } from "../record.ts";
import type { SynthPatch } from "../synth/model/synthPatch.ts";
import { normalizeSynthVoiceParamsUpdate, type SynthVoiceParamsUpdate } from "../synth/model/voiceParams.ts";
import { isVersionedSynthPatch } from "../synth/patch/synthPatchGuards.ts";
import { firstRemovals } from "./firstRemovals.ts";
import { mergeSynthPatchField } from "./mergeTrackSynthPatch.ts";
import {
  normalizeTrackInstrumentSource,
  type TrackInstrumentSource,
  type TrackInstrumentSourceUpdate,
} from "./trackInstrumentSource.ts";

/**
 * The track's source after an update. Whoever knows the track's preset passes its patch (`defaultSynthPatchForPreset`):
 * without it, a second change to one of the preset's oscillators or LFOs replaces the rest of it by the default patch's.
 */
export function mergeTrackInstrumentSource(
  base: unknown,
  updates?: TrackInstrumentSourceUpdate | null,
  presetPatch?: SynthPatch,
): TrackInstrumentSource {
  if (!updates) return normalizeTrackInstrumentSource(base);
  const current = normalizeTrackInstrumentSource({
    ...fieldsOf(base),
    // A patch that goes anyway isn't judged, or a track with a forbidden sample could never be mended.
    ...(replacesPatch(updates) && { synthPatch: null }),
    ...firstRemovals(updates),
  });
  const { synthVoice, synthPatch, drumPads } = updates;
  return normalizeTrackInstrumentSource({
    ...current,
    ...updates,
    ...(synthVoice && { synthVoice: mergeSynthVoiceParamsUpdate(current.synthVoice, synthVoice) }),
    ...(synthPatch && { synthPatch: mergeSynthPatchField(current.synthPatch, synthPatch, presetPatch) }),
    ...(isRecord(drumPads) && { drumPads: { ...current.drumPads, ...drumPads } }),
  });
}

export function mergeSynthVoiceParamsUpdate(
  base: SynthVoiceParamsUpdate | null | undefined,
  updates: SynthVoiceParamsUpdate | null | undefined,
): SynthVoiceParamsUpdate | undefined {
  if (!updates) return base ?? undefined;
  return normalizeSynthVoiceParamsUpdate({
    ...base,
    ...updates,
    ampEnvelope: { ...base?.ampEnvelope, ...updates.ampEnvelope },
    filterEnvelope: { ...base?.filterEnvelope, ...updates.filterEnvelope },
  });
}

function replacesPatch(updates: TrackInstrumentSourceUpdate): boolean {
  return (
    Object.hasOwn(updates, "synthPatch") && (updates.synthPatch == null || isVersionedSynthPatch(updates.synthPatch))
  );
}
