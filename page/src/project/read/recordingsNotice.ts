import { isAudioTrack } from "@corvane/project-ops";
import type { AppView } from "../../appState/appView.ts";
import { countTrackClips, listProjectClips, listProjectTracks } from "./selectors/projectMembership.ts";

type ProjectView = Pick<AppView, "projectId" | "entities" | "lists">;

/** For the user, once the project has another tempo than in this view. Recordings aren't stretched with it. */
export function recordingsNotice(
  before: ProjectView & Pick<AppView, "activeCompositionSettings">,
  tempo: number,
): readonly string[] {
  if (before.activeCompositionSettings.tempo === tempo) return [];
  const hasRecordings = listProjectTracks(before).some(
    (track) => isAudioTrack(track) && countTrackClips(before, track.id) > 0,
  );
  if (!hasRecordings) return [];
  return [`Recordings keep their own speed. At ${tempo} BPM, they may overlap or no longer fit the beat.`];
}

/** For the user, after another tempo. The former one lets the recordings meet again, but brings no crossfade back. */
export function endedCrossfadesNotice(before: ProjectView, after: ProjectView): readonly string[] {
  if (before.projectId !== after.projectId || countCrossfades(after) >= countCrossfades(before)) return [];
  return ["Crossfades have ended, since their recordings no longer meet. Only Undo brings them back."];
}

const countCrossfades = (view: ProjectView): number =>
  listProjectClips(view).filter(({ audioState }) => audioState?.crossfadeToNext).length;
