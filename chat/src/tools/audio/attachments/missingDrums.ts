/*
 * After an import, compares the pitches of the new clips with the pads of each track's kit and
 * writes one sentence per track that lacks some of them. It needs the project as it is after the
 * change, because the receipt gives only the ids of the affected clips.
 */
import type { ProjectMutationReceipt } from "@corvane/page/project/core";
import { getClipProjectedNotes } from "@corvane/page/project/read";
import { drumKitPadsOfTrack, drumPadsOfTrack } from "@corvane/playback/library";
import type { EngineProjectSnapshot } from "@corvane/project-ops";

const FULL_KIT = "StandardKit1";

/** Drums of a file that its track's kit doesn't have: the nearest pad sounds there, for a cowbell a ride cymbal. */
export function missingDrums({ affected }: ProjectMutationReceipt, after: EngineProjectSnapshot): string[] {
  return after.tracks.flatMap((track) => {
    const own = new Set(drumPadsOfTrack(track).map(({ midiNote }) => midiNote));
    // A track without drum pads has nothing to compare, so it is skipped before its notes are
    // read.
    if (own.size === 0) return [];
    const imported = after.clips.filter(({ id, trackId }) => trackId === track.id && affected.clipIds.includes(id));
    const played = new Set(
      imported
        .flatMap(({ id, ravoscript }) => getClipProjectedNotes(id, ravoscript, after.project.timeSignature ?? "4/4"))
        .map(({ pitch }) => pitch),
    );
    // The track is looked at as if it had the full kit, which supplies the labels. Pitch 56 is
    // told of only if it was played, the full kit has a pad for it and the track's own kit
    // doesn't.
    const missing = drumKitPadsOfTrack({ ...track, presetId: FULL_KIT, instrumentId: FULL_KIT })
      .filter(({ midiNote }) => played.has(midiNote) && !own.has(midiNote))
      .map(({ label }) => label);
    if (missing.length === 0) return [];
    return `The kit of "${track.name}" has no ${missing.join(", ")}, so other drums sound there. Tell the user that Standard Kit 1 has them, which "Manage instruments" downloads.`;
  });
}
