import { assignedInstrumentDisplayId, getAppView } from "@corvane/page/appState";
import { getParameterOverlay } from "@corvane/page/project/read";
import { resolveTrackSynthPatch } from "@corvane/playback/plans";
import { carryChange } from "@corvane/project-ops";
import type { SynthPatch, TrackInstrumentSourceUpdate } from "@corvane/sound-catalog";
import type { ChosenSound } from "../device/chosenSound.ts";

/** What a preset was saved from: the patch that the track had then. */
interface SavedSound {
  readonly trackId: string;
  readonly presetId: string;
  readonly patch: SynthPatch;
}

/** The saved preset with all that was turned at the track's sound since then. */
export function withLaterTurns(preset: ChosenSound, { trackId, presetId, patch }: SavedSound): ChosenSound {
  const track = getParameterOverlay({ domain: "device", trackId })?.value ?? getAppView().entities.tracks.get(trackId);
  // Another sound's knobs are no change of this one.
  if (!track || assignedInstrumentDisplayId(track) !== presetId) return preset;
  const patchNow = resolveTrackSynthPatch(presetId, track.instrumentSource);
  const { instrumentSource } = preset;
  const synthPatch = carryChange<TrackInstrumentSourceUpdate["synthPatch"]>(
    patch,
    patchNow,
    instrumentSource?.synthPatch,
  );
  return { ...preset, instrumentSource: { ...instrumentSource, synthPatch } };
}
