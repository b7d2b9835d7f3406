// Sliders move through zooms by ratio, so that a step feels the same at either end.

import { clampDisplayedBars, clampNoteZoom } from "@corvane/api-contracts";

/** What the sliders of zoom controls run in: from 0 to 1. */
export const ZOOM_SLIDER_STEP = 0.001;

/** Brought into the ranges that stored layouts have, these are their ends. */
const ENDS = [Number.MIN_SAFE_INTEGER, Number.MAX_SAFE_INTEGER] as const;
const [FEWEST_BARS, MOST_BARS] = ENDS.map(clampDisplayedBars) as [number, number];
const [SMALLEST_NOTE_ZOOM, LARGEST_NOTE_ZOOM] = ENDS.map(clampNoteZoom) as [number, number];

export function logPosition(value: number, min: number, max: number): number {
  const range = Math.log(max / min);
  if (!(range > 0)) return 1;
  const clamped = Math.min(max, Math.max(min, value));
  return Math.min(1, Math.max(0, Math.log(clamped / min) / range));
}

export const logValue = (position: number, min: number, max: number): number =>
  min * (max / min) ** Math.min(1, Math.max(0, position));

/** The more bars are shown, the further left. */
export const displayedBarsSliderPosition = (bars: number): number => 1 - logPosition(bars, FEWEST_BARS, MOST_BARS);

export function displayedBarsFromSlider(position: number): number {
  const bars = Math.round(logValue(1 - position, FEWEST_BARS, MOST_BARS) * 4) / 4;
  return keepDecimals(clampDisplayedBars(bars), 2);
}

export const noteZoomSliderPosition = (zoom: number): number =>
  logPosition(zoom, SMALLEST_NOTE_ZOOM, LARGEST_NOTE_ZOOM);

export const noteZoomFromSlider = (position: number): number =>
  keepDecimals(clampNoteZoom(logValue(position, SMALLEST_NOTE_ZOOM, LARGEST_NOTE_ZOOM)), 3);

interface GridDensity {
  /** Beats and steps are drawn, too. */
  readonly detailed: boolean;
  readonly barsPerStep: number;
}

export function gridDensityForBars(bars: number): GridDensity {
  const shown = Math.max(1, bars);
  if (shown <= 16) return { detailed: shown <= 8, barsPerStep: 1 };
  let barsPerStep = 4;
  while (shown / barsPerStep > 8 && barsPerStep < MOST_BARS) barsPerStep *= 2;
  return { detailed: false, barsPerStep };
}

const keepDecimals = (value: number, digits: number): number => Number(value.toFixed(digits));
