import { assetIdForClip, hasNotes } from "@corvane/agent";
import type { ProjectView } from "@corvane/page/project/read";
import type { ExportChoice } from "./exportAndTell.ts";

/** What there is in the project to be exported. Notes can be heard as well as written down. */
export function exportAvailability({ tracks, clips, clipsByTrack, trackOrder }: ProjectView) {
  const ownClips = () =>
    trackOrder
      .values()
      .flatMap((id) => clipsByTrack.get(id) ?? [])
      .map((id) => clips.get(id));
  const midi =
    trackOrder.some((id) => hasNotes(tracks.get(id) ?? {})) || ownClips().some((clip) => clip && hasNotes(clip));
  const sound = midi || ownClips().some((clip) => clip && assetIdForClip(clip) !== undefined);
  return { midi, mix: sound, stems: sound } satisfies Record<ExportChoice, boolean>;
}

export type ExportAvailability = ReturnType<typeof exportAvailability>;
