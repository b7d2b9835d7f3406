/*
 * Works out the cursor's next place from the app view and the track order, then writes track, clip
 * and cursor in one batch. The caller gets the new place, or null if the starting track isn't in
 * the order.
 */
import { type ArrangementCursor, batchAppViewUpdates, getAppView, selectionStore } from "@corvane/page/appState";
import { findClipAt } from "@corvane/page/project/edit";
import { getProjectView, selectTrack } from "@corvane/page/project/read";
import { clearClipGroup } from "../clips/clipGroup.ts";

const TOLERANCE = 1e-6;

/** Takes the cursor on to the next line of the grid, or to the next track, and chooses the clip that lies there. */
export function moveArrangementCursor(
  way: "left" | "right" | "up" | "down",
  gridBeats: number,
  fromTrackId: string,
): ArrangementCursor | null {
  const { arrangementCursor } = getAppView();
  const { trackOrder } = getProjectView();
  const from = trackOrder.indexOf(fromTrackId);
  if (from < 0) return null;
  const before = arrangementCursor?.beat ?? 0;
  const lines = before / gridBeats;
  // With a grid of 0.25, beat 1.1 is at 4.4 lines: left gives 1, right 1.25. The tolerance keeps a
  // beat that rounding left just short of a line from moving right onto that same line.
  const beat = {
    left: Math.max(0, Math.ceil(lines - TOLERANCE) - 1) * gridBeats,
    right: (Math.floor(lines + TOLERANCE) + 1) * gridBeats,
    up: before,
    down: before,
  }[way];
  const step = { left: 0, right: 0, up: -1, down: 1 }[way];
  const trackId = trackOrder[Math.min(trackOrder.length - 1, Math.max(0, from + step))]!;
  const cursor = { trackId, beat };
  const clip = findClipAt(cursor);
  clearClipGroup();
  batchAppViewUpdates(() => {
    selectTrack(trackId);
    if (clip) selectionStore.getState().switchClip(clip.id);
    selectionStore.getState().setArrangementCursor(cursor);
  });
  return cursor;
}
