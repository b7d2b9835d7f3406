/*
 * Collects the host's buffer ids for the samples that synthesizer tracks need. It goes through the
 * project's tracks, resolves the patch of each that qualifies, and asks the caller's lookup about
 * either oscillator in turn. The lookups are awaited one after another, so a slow one holds up
 * those behind it, and one that fails ends the whole collection.
 */
import { isSyntheticPresetId, type SynthSampleReference } from "@corvane/sound-catalog";
import type { NotesByTrack } from "../../host/transport/playbackControls.ts";
import { DEFAULT_PRESET_ID } from "../build/planRouting.ts";
import type { PlaybackProjectSnapshot } from "../playbackProjectSnapshot.ts";
import type { OscillatorBufferIds } from "../synth/engineSynthPatch.ts";
import { resolveTrackSynthPatch } from "../synth/trackSynthPatch.ts";

type BufferIdOf = (
  reference: SynthSampleReference,
  trackId: string,
) => number | undefined | Promise<number | undefined>;

/** The samples that synthesizers play: of oscillators that sound, on tracks with notes. */
export async function oscillatorSampleBuffers(
  { trackIds, tracksById }: Pick<PlaybackProjectSnapshot, "trackIds" | "tracksById">,
  notesByTrack: NotesByTrack,
  bufferIdOf: BufferIdOf,
): Promise<ReadonlyMap<string, OscillatorBufferIds>> {
  const byTrack = new Map<string, OscillatorBufferIds>();
  for (const trackId of trackIds) {
    const track = tracksById[trackId];
    // An empty preset id counts as none, too, and falls back to the default.
    const presetId = track?.presetId || DEFAULT_PRESET_ID;
    if (!track || track.isAudioTrack || !isSyntheticPresetId(presetId) || !notesByTrack[trackId]?.length) continue;
    const patch = resolveTrackSynthPatch(presetId, track.instrumentSource);
    const bufferIds: { oscA?: number; oscB?: number } = {};
    for (const slot of ["oscA", "oscB"] as const) {
      const { enabled, source } = patch[slot];
      if (!enabled || source.mode !== "sample") continue;
      const bufferId = await bufferIdOf(source.sampleRef, trackId);
      if (bufferId !== undefined) bufferIds[slot] = bufferId;
    }
    // A track whose buffers are all unknown gets no entry, rather than an empty one.
    if (Object.keys(bufferIds).length > 0) byTrack.set(trackId, bufferIds);
  }
  return byTrack;
}
