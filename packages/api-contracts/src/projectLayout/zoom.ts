import { clampNumber } from "@corvane/sound-catalog";

/** Zooms that differ by less are the same. */
export const LAYOUT_ZOOM_TOLERANCE = 1e-6;
/** Scroll positions and viewports that differ by less are the same. */
export const LAYOUT_SCROLL_TOLERANCE = 0.001;
const LAYOUT_SCROLL_MAX = 1_048_576;

export const DEFAULT_ARRANGEMENT_ZOOM_BARS = 16;
export const DEFAULT_ARRANGEMENT_VERTICAL_ZOOM = 1;
const DEFAULT_PIANO_ROLL_DISPLAYED_BARS = 4;
const DEFAULT_PIANO_ROLL_NOTE_ZOOM = 1;

/** Bars across the view. */
export const clampArrangementZoomBars = (bars: unknown): number =>
  clampNumber(bars, 1, 128, DEFAULT_ARRANGEMENT_ZOOM_BARS);

export const clampArrangementVerticalZoom = (zoom: unknown): number =>
  clampNumber(zoom, 0.5, 4, DEFAULT_ARRANGEMENT_VERTICAL_ZOOM);

export const clampDisplayedBars = (bars: unknown): number =>
  clampNumber(bars, 1, 128, DEFAULT_PIANO_ROLL_DISPLAYED_BARS);

export const clampNoteZoom = (zoom: unknown): number => clampNumber(zoom, 0.5, 4, DEFAULT_PIANO_ROLL_NOTE_ZOOM);

/** In beats or pixels, from the start. */
export const clampLayoutScroll = (position: unknown): number => clampNumber(position, 0, LAYOUT_SCROLL_MAX, 0);
