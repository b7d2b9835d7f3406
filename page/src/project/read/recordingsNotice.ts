import { isAudioTrack } from "@corvane/project-ops";
import type { AppView } from "../../appState/appView.ts";
import { countTrackClips, listProjectTracks } from "./selectors/projectMembership.ts";

/** For the user, once the project has another tempo than in this view. Recordings aren't stretched with it. */
export function recordingsNotice(
  before: Pick<AppView, "projectId" | "entities" | "lists" | "activeCompositionSettings">,
  tempo: number,
): readonly string[] {
  if (before.activeCompositionSettings.tempo === tempo) return [];
  const hasRecordings = listProjectTracks(before).some(
    (track) => isAudioTrack(track) && countTrackClips(before, track.id) > 0,
  );
  if (!hasRecordings) return [];
  return [`Recordings keep their own speed. At ${tempo} BPM, they may overlap or no longer fit the beat.`];
}
