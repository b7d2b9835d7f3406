import { valuesEqual } from "@corvane/project-ops";
import { getAppView } from "../../appState/appView.ts";
import { type ArrangementCursor, chosenClipIdOf } from "../../appState/selectionSlice.ts";

/**
 * Whether the user is still where he was when this was made: on the same track, on the same clip if he chose one, and
 * without having pointed at another beat.
 */
export type UserPlace = () => boolean;

/** For whatever is shown only after a wait: who has gone elsewhere meanwhile stays there. */
export function noteUserPlace(): UserPlace {
  const place = placeNow();
  const { arrangementCursor } = getAppView();
  return () => valuesEqual(placeNow(), place) && !hasPointedSince(arrangementCursor);
}

function placeNow(): readonly (string | null)[] {
  const view = getAppView();
  return [view.projectId, view.trackId, chosenClipIdOf(view)];
}

/** An edit may have taken the cursor along meanwhile, such as the import before this one. */
function hasPointedSince(before: ArrangementCursor | null): boolean {
  const { arrangementCursor: cursor } = getAppView();
  return cursor !== null && cursor.broughtToClipId === undefined && !valuesEqual(cursor, before);
}
