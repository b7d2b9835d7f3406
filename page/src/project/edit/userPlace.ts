import { valuesEqual } from "@corvane/project-ops";
import { getAppView } from "../../appState/appView.ts";
import { type ArrangementCursor, chosenClipIdOf } from "../../appState/selectionSlice.ts";

/**
 * Whether the user is still where he was when this was made: on the same track, on the same clip if he chose one that is
 * still there, and without having pointed at another beat.
 */
export type UserPlace = () => boolean;

/** For whatever is shown only after a wait: who has gone elsewhere meanwhile stays there. */
export function noteUserPlace(): UserPlace {
  const { projectId, trackId, arrangementCursor, ...before } = getAppView();
  const clipId = chosenClipIdOf(before);
  return () => {
    const now = getAppView();
    // What has come may lie where the chosen clip was.
    const expectedClipId = clipId && now.entities.clips.has(clipId) ? clipId : null;
    return (
      now.projectId === projectId &&
      now.trackId === trackId &&
      chosenClipIdOf(now) === expectedClipId &&
      !hasPointedSince(arrangementCursor)
    );
  };
}

/** An edit may have taken the cursor along meanwhile, such as the import before this one. */
function hasPointedSince(before: ArrangementCursor | null): boolean {
  const { arrangementCursor: cursor } = getAppView();
  const left = { isLeft: true, isBeforePlay: true };
  const hasStayed = valuesEqual({ ...cursor, ...left }, { ...before, ...left });
  return cursor !== null && cursor.broughtToClipId === undefined && !hasStayed;
}
