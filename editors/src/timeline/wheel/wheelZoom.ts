import { clampDisplayedBars } from "@corvane/api-contracts";

/** The exponent for each pixel. */
export const WHEEL_ZOOM_RATE = 0.0035;
/** In pixels: as much as one frame can zoom. */
export const WHEEL_ZOOM_DELTA_LIMIT = 240;

export function zoomDisplayedBarsByWheel(displayedBars: number, delta: number): number {
  if (!Number.isFinite(delta)) return clampDisplayedBars(displayedBars);
  const limited = Math.min(WHEEL_ZOOM_DELTA_LIMIT, Math.max(-WHEEL_ZOOM_DELTA_LIMIT, delta));
  return clampDisplayedBars(displayedBars * Math.exp(limited * WHEEL_ZOOM_RATE));
}

/** Where in the grid the pointer is, from 0 to 1. */
export function wheelAnchorRatio(clientX: number, gridLeft: number, gridWidth: number): number {
  if (!(gridWidth > 0) || !Number.isFinite(clientX)) return 0.5;
  return Math.min(1, Math.max(0, (clientX - gridLeft) / gridWidth));
}

interface ZoomAnchor {
  readonly scrollX: number;
  readonly anchorRatio: number;
  readonly displayedBeats: number;
  readonly nextDisplayedBeats: number;
}

/** The scroll that leaves the beat under the pointer where it is. */
export const anchoredScrollX = ({ scrollX, anchorRatio, displayedBeats, nextDisplayedBeats }: ZoomAnchor): number =>
  scrollX + anchorRatio * (displayedBeats - nextDisplayedBeats);

export const panPixelsToBeats = (pixels: number, viewportWidth: number, displayedBeats: number): number =>
  Number.isFinite(pixels) && viewportWidth > 0 && displayedBeats > 0 ? (pixels / viewportWidth) * displayedBeats : 0;
