// Where the rows of tracks lie, from top to bottom, in pixels of what scrolls. Headers and lanes share them.

import {
  clampArrangementTrackHeight,
  DEFAULT_TRACK_HEIGHT,
  resolveAutomationLaneVisibility,
} from "@corvane/api-contracts";
import { AUTOMATION_LANE_HEIGHT } from "../../automation/lane/laneScale.ts";
import { CLIP_TITLE_HEIGHT } from "../clips/ClipBody.tsx";

export interface TrackRow {
  readonly trackId: string;
  readonly top: number;
  readonly height: number;
  /** Without the automation below the clips. */
  readonly clipLaneHeight: number;
  readonly bottom: number;
  readonly trackIdAbove: string | null;
}

/** A row whose clip lane is lower is drawn compact. */
export const COMPACT_ROW_HEIGHT = 48;
/** Below a track's automation lanes, for adding another one. */
export const ADD_AUTOMATION_ROW_HEIGHT = 32;
const MIN_CLIP_LANE_HEIGHT = CLIP_TITLE_HEIGHT + 4;

interface TrackRowSource {
  readonly trackIds: readonly string[];
  readonly heights: Readonly<Record<string, number>>;
  /** While rows are being resized, these hold instead. */
  readonly resized?: { readonly trackIds: readonly string[]; readonly height: number } | null;
  readonly verticalZoom: number;
  readonly automationVisibility: Readonly<Record<string, boolean>>;
  readonly automationLaneCount: (trackId: string) => number;
}

export function layOutTrackRows(source: TrackRowSource): readonly TrackRow[] {
  const { heights, resized, verticalZoom, automationVisibility, automationLaneCount } = source;
  let [top, trackIdAbove] = [0, null as string | null];
  return source.trackIds.map((trackId) => {
    const stored = resized?.trackIds.includes(trackId) ? resized.height : heights[trackId];
    const clipLaneHeight = clipLaneHeightForZoom(stored ?? DEFAULT_TRACK_HEIGHT, verticalZoom);
    const lanes = automationLaneCount(trackId);
    const isAutomationShown = resolveAutomationLaneVisibility(automationVisibility[trackId], lanes);
    const automation = isAutomationShown ? lanes * AUTOMATION_LANE_HEIGHT + ADD_AUTOMATION_ROW_HEIGHT : 0;
    const height = clipLaneHeight + automation;
    const row = { trackId, top, height, clipLaneHeight, bottom: top + height, trackIdAbove };
    [top, trackIdAbove] = [row.bottom, trackId];
    return row;
  });
}

export function clipLaneHeightForZoom(storedHeight: number, verticalZoom: number): number {
  const height = Number.isFinite(storedHeight) ? storedHeight : DEFAULT_TRACK_HEIGHT;
  return Math.max(MIN_CLIP_LANE_HEIGHT, Math.round(height * usableZoom(verticalZoom)));
}

/** What a row's height becomes when its lower edge is dragged, so that the edge stays under the pointer. */
export const resizedTrackHeight = (startHeight: number, dragged: number, verticalZoom: number): number => {
  const zoom = usableZoom(verticalZoom);
  return clampArrangementTrackHeight((startHeight * zoom + dragged) / zoom);
};

const usableZoom = (zoom: number): number => (Number.isFinite(zoom) && zoom > 0 ? zoom : 1);

type RowSpan = Pick<TrackRow, "top" | "bottom">;

/** The row at this height; above the first and below the last, that one. */
export function findRowIndexAt(rows: readonly RowSpan[], y: number): number {
  if (rows.length === 0) return -1;
  let [low, high] = [0, rows.length - 1];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (y < rows[middle]!.bottom) high = middle;
    else low = middle + 1;
  }
  return low;
}
