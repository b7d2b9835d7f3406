import { noteUserPlace, type UserPlace } from "@corvane/page/project/edit";
import { transportStore } from "@corvane/playback/host";

/** Whether the user is also still to play from the same beat: a clip that is opened takes the start to its own. */
export function notePlaceInSong(): UserPlace {
  const isStillThere = noteUserPlace();
  const { playbackStartPosition } = transportStore.getState();
  return () => isStillThere() && transportStore.getState().playbackStartPosition === playbackStartPosition;
}
