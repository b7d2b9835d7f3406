// What of the song's time the lanes show. Positions are in beats unless they say otherwise.

import { clampArrangementZoomBars, LAYOUT_ZOOM_TOLERANCE } from "@corvane/api-contracts";
import { type MeterOrUnits, resolveMeter } from "@corvane/midi-shared";
import type { AutomationLaneRecord, ClipRecord } from "@corvane/project-ops";
import { anchoredScrollX, panPixelsToBeats, wheelAnchorRatio } from "../../timeline/wheel/wheelZoom.ts";

interface ArrangementContent {
  readonly compositionEndBeats: number;
  readonly loopEndBeats: number;
  readonly clips: Iterable<Pick<ClipRecord, "startBeat" | "lengthBeats">>;
  readonly automationLanes: Iterable<Pick<AutomationLaneRecord, "points">>;
}

/**
 * The latest of the composition's end, the loop's end, all clip ends and all automation points.
 * Each passes through `positionOf` first, as a single NaN would otherwise make every later
 * `Math.max` NaN.
 */
export function computeArrangementContentEnd(content: ArrangementContent): number {
  let end = Math.max(positionOf(content.compositionEndBeats), positionOf(content.loopEndBeats));
  for (const { startBeat, lengthBeats } of content.clips) end = Math.max(end, positionOf(startBeat + lengthBeats));
  for (const { points } of content.automationLanes) {
    for (const { timeBeats } of points) end = Math.max(end, positionOf(timeBeats));
  }
  return end;
}

/** How far the view can be scrolled: always half a view past the end, so that there is room to go on. */
export function computeNavigationLimitBeats(contentEnd: number, displayedBeats: number): number {
  const [end, view] = [positionOf(contentEnd), positionOf(displayedBeats)];
  // At least one view, even for an empty song. The upper bound keeps an overflowing sum finite, so
  // that subtracting the view from it still gives a usable number.
  return Math.min(Number.MAX_VALUE, Math.max(view, end + view / 2));
}

/**
 * Never less than one bar: in 4/4, 8 bars show 32 beats, and half a bar still shows 4.
 */
export function displayedBeatsForZoom(zoomBars: number, timeSignature: MeterOrUnits): number {
  const bar = resolveMeter(timeSignature).absoluteUnitsPerBar;
  return Math.max(bar, zoomBars * bar);
}

export const maxArrangementScrollX = (navigationLimit: number, displayedBeats: number): number =>
  Math.max(0, navigationLimit - displayedBeats);

/**
 * The lower bound is applied last, so a negative `max` gives 0.
 */
export const clampArrangementScrollX = (scrollX: number, max: number): number => Math.max(0, Math.min(max, scrollX));

/** Where in the view a zoom keeps its beat. Undefined while the view follows playback: the playhead moves it then. */
export function zoomAnchorRatio(
  isFollowing: boolean,
  clientX: number,
  viewport: Pick<DOMRect, "left" | "width"> | undefined,
): number | undefined {
  return isFollowing ? undefined : wheelAnchorRatio(clientX, viewport?.left ?? 0, viewport?.width ?? 0);
}

interface TimelinePlace {
  readonly zoomBars: number;
  readonly scrollX: number;
  readonly contentEndBeats: number;
  readonly timeSignature: MeterOrUnits;
}

/**
 * The pixels are converted at the present zoom, and the result is held to the range of that same
 * zoom.
 */
export function panArrangementScrollX(
  place: TimelinePlace & { readonly panPixels: number; readonly viewportWidth: number },
): number {
  const { scrollX, panPixels, viewportWidth } = place;
  const view = displayedBeatsForZoom(place.zoomBars, place.timeSignature);
  return clampArrangementScrollX(
    scrollX + panPixelsToBeats(panPixels, viewportWidth, view),
    lastScrollX(place.contentEndBeats, view),
  );
}

interface AppliedZoom {
  readonly zoomBars: number;
  readonly barsChanged: boolean;
  readonly scrollX: number;
}

/** With an anchor, from 0 to 1 across the view, the beat under it stays where it is. */
export function applyArrangementZoom(
  place: TimelinePlace & { readonly nextZoomBars: number; readonly anchorRatio?: number },
): AppliedZoom {
  // The scroll depends on both zooms. From 8 to 4 bars of 4/4 the view shrinks from 32 to 16
  // beats; with scroll 16 and anchor 0.5, beat 32 is in the middle, and it stays there at scroll
  // 24.
  const { zoomBars, scrollX, timeSignature, anchorRatio } = place;
  const next = clampArrangementZoomBars(place.nextZoomBars);
  const displayedBeats = displayedBeatsForZoom(zoomBars, timeSignature);
  const nextDisplayedBeats = displayedBeatsForZoom(next, timeSignature);
  const anchored =
    anchorRatio === undefined ? scrollX : anchoredScrollX({ scrollX, anchorRatio, displayedBeats, nextDisplayedBeats });
  // The scroll is limited by the new view, not the old one: zooming in lets it go further.
  // `barsChanged` compares with the clamped zoom, so a request beyond the limit reports no change
  // once the limit is reached.
  return {
    zoomBars: next,
    barsChanged: Math.abs(next - zoomBars) >= LAYOUT_ZOOM_TOLERANCE,
    scrollX: clampArrangementScrollX(anchored, lastScrollX(place.contentEndBeats, nextDisplayedBeats)),
  };
}

/**
 * Comes to the content's end less half a view, or 0 if that is negative. Zoom and pan both use it,
 * so they stop at the same place.
 */
const lastScrollX = (contentEnd: number, displayedBeats: number): number =>
  maxArrangementScrollX(computeNavigationLimitBeats(contentEnd, displayedBeats), displayedBeats);

/**
 * Infinity becomes 0 as well, so one broken value can't stretch the song without end.
 */
const positionOf = (value: number): number => (Number.isFinite(value) ? Math.max(0, value) : 0);
