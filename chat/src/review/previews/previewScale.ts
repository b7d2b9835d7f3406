// Where bars, lanes and rows of the arrangement preview stand.

interface BarTick {
  readonly beat: number;
  readonly bar: number;
  readonly showLabel: boolean;
}

export const ARRANGEMENT_RULER_HEIGHT = 24;
/** In the drawing's own units: it is stretched to the panel's width. */
export const ARRANGEMENT_PREVIEW_WIDTH = 320;

const LANE_HEIGHT = 24;
const MIN_CANVAS_HEIGHT = 72;
const CANVAS_MARGINS = 24;
const MIN_BAR_LABEL_SPACING = 40;
const ALL_BAR_LABELS_MAX_BARS = 8;
const BAR_LABEL_STEPS = [1, 2, 4, 8, 16, 32] as const;
const MAX_STEPPED_LABELS = 6;
/**
 * Keeps beatPercent from dividing by zero when a range has no length.
 */
const SHORTEST_RANGE_BEATS = 0.25;

export const previewRangeBeats = (start: number, end: number): number => Math.max(SHORTEST_RANGE_BEATS, end - start);

/**
 * Not clamped: a beat outside the range gives less than 0 or more than 100.
 */
export const beatPercent = (beat: number, start: number, end: number): number =>
  ((beat - start) / previewRangeBeats(start, end)) * 100;

/**
 * Up to three lanes share the least height of 72; a fourth makes it 96.
 */
export const previewCanvasHeight = (laneCount: number): number =>
  Math.max(MIN_CANVAS_HEIGHT, Math.max(1, laneCount) * LANE_HEIGHT);

export const previewPanelHeight = (laneCount: number): number => CANVAS_MARGINS + previewCanvasHeight(laneCount);

/**
 * The ruler is counted once, the panel once per side shown: three lanes on both sides take 24 + 2
 * * 96 = 216.
 */
export const arrangementPreviewHeight = (
  laneCount: number,
  { includeBefore }: { readonly includeBefore: boolean },
): number => ARRANGEMENT_RULER_HEIGHT + previewPanelHeight(laneCount) * (includeBefore ? 2 : 1);

/** The bar line that closes the range has a tick of its own. */
export function arrangementBarTicks(
  start: number,
  end: number,
  beatsPerBar: number,
  width = ARRANGEMENT_PREVIEW_WIDTH,
  minLabelSpacing = MIN_BAR_LABEL_SPACING,
): readonly BarTick[] {
  // Bars count from 1, so with 4 beats to the bar a start at beat 8 is bar 3.
  const first = Math.floor(start / beatsPerBar) + 1;
  const last = Math.max(first, barOfEnd(end, beatsPerBar));
  const count = last - first + 1;
  // For beats 0 to 64 in bars of 4 there are 17 ticks, about 19 units apart. Both limits ask for
  // at least 3, which rounds up to a step of 4: bars 1, 5, 9, 13 and 17.
  const step = count === 1 ? 1 : labelStep(count, width / count, minLabelSpacing);
  const bars = Array.from({ length: count }, (_, index) => first + index);
  return bars
    .filter((bar) => count <= ALL_BAR_LABELS_MAX_BARS || bar === last || (bar - first) % step === 0)
    .map((bar) => ({ beat: (bar - 1) * beatsPerBar, bar, showLabel: true }));
}

/**
 * An end on a bar line belongs to the bar that begins there: 16 gives bar 5 in bars of 4, while 14
 * gives bar 4.
 */
function barOfEnd(end: number, beatsPerBar: number): number {
  if (end <= 0) return 1;
  return end % beatsPerBar === 0 ? end / beatsPerBar + 1 : Math.floor((end - 0.001) / beatsPerBar) + 1;
}

function labelStep(count: number, barWidth: number, minSpacing: number): number {
  const least = Math.max(1, Math.ceil(minSpacing / Math.max(1, barWidth)), Math.ceil(count / MAX_STEPPED_LABELS));
  // Beyond the largest step it stays at 32, and labels may then stand closer than asked.
  return BAR_LABEL_STEPS.find((step) => step >= least) ?? BAR_LABEL_STEPS.at(-1)!;
}
