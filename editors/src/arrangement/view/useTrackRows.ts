/*
 * Lays out the rows of a project's tracks from their order, heights, zoom and a running resize.
 * The newest layout passes through useStillWhileHeld, which may hand back an earlier one, and the
 * result is remembered after the commit. The next layout takes its unchanged row objects from
 * there.
 */
import { resolveAutomationLaneVisibility } from "@corvane/api-contracts";
import type { ProjectView } from "@corvane/page/project/read";
import { useEffect, useMemo, useRef } from "react";
import { useStillWhileHeld } from "../../timeline/scroll/heldView.ts";
import { arrangementLayoutStore } from "../layout/arrangementLayoutSlice.ts";
import { layOutTrackRows, type TrackRow } from "../layout/trackRows.ts";
import type { TrackHeightResize } from "./useTrackHeightResize.ts";

interface TrackRows {
  readonly rows: readonly TrackRow[];
  readonly contentHeight: number;
  readonly isTrackAutomationVisible: (trackId: string) => boolean;
}

/**
 * A row that stays where it is stays the same object, and isn't rendered for the others. While the user drags something,
 * all stay: tracks that others add, move or delete would bring another one under the hand.
 */
export function useTrackRows(
  view: Pick<ProjectView, "projectId" | "trackOrder" | "tracks" | "automationLanesByTrack">,
  verticalZoom: number,
  resized: TrackHeightResize | null,
): TrackRows {
  const { projectId, trackOrder, tracks, automationLanesByTrack } = view;
  const layout = arrangementLayoutStore((state) => state.arrangementLayoutByProject.get(projectId));
  // Taken out of the layout one by one, so that a change elsewhere in it doesn't lay out the rows
  // again.
  const [heights, visibility] = [layout?.arrangementTrackHeights, layout?.automationVisibilityByTrack];
  const previous = useRef<readonly TrackRow[]>([]);
  const latest = useMemo<TrackRows>(() => {
    const automationLaneCount = (trackId: string) => automationLanesByTrack.get(trackId)?.length ?? 0;
    const rows = layOutTrackRows({
      trackIds: trackOrder.filter((id) => tracks.has(id)),
      heights: heights ?? {},
      resized,
      verticalZoom,
      automationVisibility: visibility ?? {},
      automationLaneCount,
    });
    // Rows are compared by their place. After a track is added at the top, the rows below it are
    // new objects, and their tops have moved anyway.
    return {
      contentHeight: rows.at(-1)?.bottom ?? 0,
      rows: rows.map((row, index) => (isSameRow(previous.current[index], row) ? previous.current[index]! : row)),
      isTrackAutomationVisible: (trackId) =>
        resolveAutomationLaneVisibility(visibility?.[trackId], automationLaneCount(trackId)),
    };
  }, [trackOrder, tracks, automationLanesByTrack, heights, visibility, resized, verticalZoom]);
  const still = useStillWhileHeld(latest, projectId);
  const result = useMemo<TrackRows>(() => {
    if (still === latest) return latest;
    // Tracks deleted in the meantime are dropped from the held layout. The other rows keep their
    // tops and contentHeight stays, so a gap is left where the track was.
    return { ...still, rows: still.rows.filter(({ trackId }) => tracks.has(trackId)) };
  }, [still, latest, tracks]);
  useEffect(() => {
    // Written after the commit, so the render only reads the ref and compares with rows that were
    // really shown.
    previous.current = result.rows;
  }, [result]);
  return result;
}

/**
 * The earlier object is kept when these fields agree. A field that is missing here could change
 * without the rows' readers getting the new value.
 */
const isSameRow = (one: TrackRow | undefined, other: TrackRow): boolean =>
  one?.trackId === other.trackId &&
  one.top === other.top &&
  one.height === other.height &&
  one.clipLaneHeight === other.clipLaneHeight &&
  one.trackIdAbove === other.trackIdAbove;
