import { getAppView } from "@corvane/page/appState";

/** The track of a take was deleted, and the user goes on with another one: the take's new track is no reason to leave that. */
export function isUserElsewhere(takeTrackId: string): boolean {
  const { entities, trackId } = getAppView();
  return !entities.tracks.has(takeTrackId) && entities.tracks.has(trackId);
}
