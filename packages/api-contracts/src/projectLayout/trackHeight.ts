import { clampNumber } from "@corvane/sound-catalog";

/** Heights of a track's row, in pixels. */
export const DEFAULT_TRACK_HEIGHT = 64;
export const MIN_TRACK_HEIGHT = 48;
export const MAX_TRACK_HEIGHT = 180;

export const clampArrangementTrackHeight = (height: unknown): number =>
  Math.round(clampNumber(height, MIN_TRACK_HEIGHT, MAX_TRACK_HEIGHT, DEFAULT_TRACK_HEIGHT));
