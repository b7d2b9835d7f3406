import { PIANO_KEY_COLUMN_WIDTH, TIMELINE_HEADER_HEIGHT, visibleRowsHeight } from "../../timeline/grid/measures.ts";
import { maxScrollY } from "../model/geometry/rowLayout.ts";
import type { Point } from "../model/gestures/rollView.ts";
import type { Roll } from "./interactionOptions.ts";

const [SIDE_BAND_PX, MOST_BEATS] = [40, 0.5];
const [VERTICAL_BAND_PX, MOST_ROWS] = [24, 0.2];

/** A drag near an edge scrolls there, the faster the nearer it is: once for each move of the pointer. */
export function scrollAtEdge(roll: Roll, point: Point, axes: "horizontal" | "both" = "both"): void {
  const { width, height, velocityLaneHeight, scrollX, displayedLength, rowLayout } = roll.view();
  const { totalLength, onScrollXChange, setScrollY } = roll.read();
  const beats = MOST_BEATS * edgePull(point.x - PIANO_KEY_COLUMN_WIDTH, width - PIANO_KEY_COLUMN_WIDTH, SIDE_BAND_PX);
  const lastScrollX = Math.max(0, totalLength - displayedLength);
  // Whoever has scrolled beyond the end isn't thrown back.
  const nextScrollX = beats > 0 ? Math.max(scrollX, Math.min(lastScrollX, scrollX + beats)) : scrollX + beats;
  if (beats !== 0 && Math.max(0, nextScrollX) !== scrollX) onScrollXChange(Math.max(0, nextScrollX));

  if (axes === "horizontal") return;
  const visible = visibleRowsHeight(height, velocityLaneHeight);
  const rows = MOST_ROWS * edgePull(point.y - TIMELINE_HEADER_HEIGHT, visible, VERTICAL_BAND_PX);
  if (rows === 0) return;
  const lastScrollY = maxScrollY(rowLayout, visible);
  setScrollY((scrollY) => Math.max(0, Math.min(lastScrollY, scrollY + rows * rowLayout.rowHeight)));
}

/** From -1 at the beginning over 0 between the bands to 1 at the end; 0 outside. */
function edgePull(position: number, size: number, band: number): number {
  if (size <= 0 || position < 0 || position > size) return 0;
  if (position < band) return (position - band) / band;
  return position > size - band ? (position - (size - band)) / band : 0;
}
