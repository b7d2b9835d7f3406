import { valuesEqual } from "@corvane/project-ops";
import { getAppView } from "../../appState/appView.ts";
import { chosenClipIdOf } from "../../appState/selectionSlice.ts";

/** Whether the user is still where he was when this was made: on the same track, and on the same clip if he chose one. */
export type UserPlace = () => boolean;

/** For whatever is shown only after a wait: who has gone elsewhere meanwhile stays there. */
export function noteUserPlace(): UserPlace {
  const place = placeNow();
  return () => valuesEqual(placeNow(), place);
}

function placeNow(): readonly (string | null)[] {
  const view = getAppView();
  return [view.projectId, view.trackId, chosenClipIdOf(view)];
}
