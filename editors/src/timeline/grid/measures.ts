// The frame that every part of the piano roll stands in, in pixels. The arrangement's timeline has the same header.

export const PIANO_KEY_COLUMN_WIDTH = 50;
export const RULER_HEIGHT = 24;
export const MARKER_STRIP_HEIGHT = 12;
/** Below it the first row of notes begins. */
export const TIMELINE_HEADER_HEIGHT = RULER_HEIGHT + MARKER_STRIP_HEIGHT;
/** What stays of the velocity lane when it is hidden. */
export const COLLAPSED_VELOCITY_STRIP_HEIGHT = 20;
/** Above and below the velocities, so that their heads aren't cut. */
export const VELOCITY_LANE_PADDING = 4;

export const MIN_LOOP_LENGTH_BEATS = 1;

/** The lengths that notes can be quantised to, in beats. */
export const QUANTIZE_CHOICES = [
  { label: "1/4", beats: 1 },
  { label: "1/8", beats: 0.5 },
  { label: "1/16", beats: 0.25 },
  { label: "1/32", beats: 0.125 },
  { label: "1/4 triplet", beats: 2 / 3 },
  { label: "1/8 triplet", beats: 1 / 3 },
  { label: "No quantize", beats: 0 },
] as const;

/** The height at which a velocity's stem ends; `bottom` is the lane's lower edge. */
export const velocityStemTopY = (velocity: number, bottom: number, usableHeight: number): number =>
  bottom - (VELOCITY_LANE_PADDING + (velocity / 127) * usableHeight);

/** Whether anything between two values, in either order, lies in the range. */
export const spansOverlap = (a: number, b: number, low: number, high: number): boolean =>
  Math.max(a, b) >= low && Math.min(a, b) <= high;

/** What of the piano roll's height the rows of notes have. */
export const visibleRowsHeight = (containerHeight: number, velocityLaneHeight: number): number =>
  Math.max(
    0,
    containerHeight -
      TIMELINE_HEADER_HEIGHT -
      (velocityLaneHeight > 0 ? velocityLaneHeight : COLLAPSED_VELOCITY_STRIP_HEIGHT),
  );
