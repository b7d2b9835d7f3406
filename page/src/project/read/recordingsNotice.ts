import { areAudioClipsAdjacent, isAudioTrack } from "@corvane/project-ops";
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
  return [`Recordings keep their own speed. At ${tempo} BPM, they may overlap, drift apart or no longer fit the beat.`];
}

/** For the user, after an undo: recordings may have been laid end to end in the tempo that it has taken back. */
export function partedRecordingsNotice(before: AppView, after: AppView): readonly string[] {
  const [{ tempo: oldTempo }, { tempo }] = [before.activeCompositionSettings, after.activeCompositionSettings];
  if (before.projectId !== after.projectId || tempo === oldTempo) return [];
  const clips = listProjectClips(before).toSorted((a, b) => a.startBeat - b.startBeat);
  const isParted = [...Map.groupBy(clips, ({ trackId }) => trackId).values()].some((inOrder) =>
    inOrder.slice(1).some((right, index) => {
      const left = inOrder[index]!;
      const [leftNow, rightNow] = [left, right].map(({ id }) => after.entities.clips.get(id));
      const didMeet = areAudioClipsAdjacent(left, right, oldTempo);
      return didMeet && leftNow && rightNow && !areAudioClipsAdjacent(leftNow, rightNow, tempo);
    }),
  );
  return isParted ? recordingsNotice(before, tempo) : [];
}

/** For the user, after another tempo. The former one lets the recordings meet again, but brings no crossfade back. */
export function endedCrossfadesNotice(before: ProjectView, after: ProjectView): readonly string[] {
  if (!haveCrossfadesEnded(before, after)) return [];
  return ["Crossfades have ended, since their recordings no longer meet. Only Undo brings them back."];
}

export const haveCrossfadesEnded = (before: ProjectView, after: ProjectView): boolean =>
  before.projectId === after.projectId && countCrossfades(after) < countCrossfades(before);

const countCrossfades = (view: ProjectView): number =>
  listProjectClips(view).filter(({ audioState }) => audioState?.crossfadeToNext).length;
