import { type Peaks, peakColumnCount, resamplePeaks } from "./peaks.ts";

/** Of the drawing's height, for a value of 1. */
export const WAVEFORM_AMPLITUDE_SCALE = 0.43;
const INSET_SHARE = 0.04;
const MAX_INSET = 8;
const CENTER_LINE_ALPHA = 0.16;

interface WaveformLook {
  readonly color: string;
  /** In device pixels. */
  readonly width: number;
  readonly height: number;
  readonly showCenterLine: boolean;
  /** From edge to edge, where times are read off it. */
  readonly isFlush: boolean;
}

interface Columns {
  readonly startX: number;
  readonly columnCount: number;
}

/** The columns that a drawing of that width has, one for each device pixel. */
export function waveformInset(width: number): Columns {
  const whole = Math.max(1, Math.round(width));
  const inset = Math.min(MAX_INSET, whole * INSET_SHARE);
  const startX = Math.round(inset);
  return { startX, columnCount: Math.max(startX + 1, Math.round(whole - inset)) - startX };
}

export function drawWaveform(context: CanvasRenderingContext2D, peaks: Peaks, look: WaveformLook): void {
  const [width, height] = [look.width, look.height].map((size) => Math.max(1, Math.round(size))) as [number, number];
  context.clearRect(0, 0, width, height);
  const columns = look.isFlush ? { startX: 0, columnCount: width } : waveformInset(width);
  context.fillStyle = look.color;
  if (peakColumnCount(peaks) > 0) context.fill(new Path2D(outlinePath(peaks, columns, height)));
  if (!look.showCenterLine) return;
  context.globalAlpha = CENTER_LINE_ALPHA;
  context.fillRect(columns.startX, Math.round(height / 2), columns.columnCount, 1);
  context.globalAlpha = 1;
}

/** The outline as the path of a clip's picture of that size, from edge to edge: clips are cut by sight, below the bars. */
export function waveformPath(peaks: Peaks, width: number, height: number, left = 0, top = 0): string {
  return outlinePath(peaks, { startX: 0, columnCount: Math.max(1, Math.round(width)) }, height, left, top);
}

function outlinePath(peaks: Peaks, { startX, columnCount }: Columns, height: number, left = 0, top = 0): string {
  const { min, max } = resamplePeaks(peaks, columnCount);
  const yOf = (value: number) => top + height / 2 - value * height * WAVEFORM_AMPLITUDE_SCALE;
  const tops = max.map((value, column) => Math.min(yOf(value), yOf(min[column]!)));
  // Silence is a line, not a gap.
  const bottoms = tops.map((high, column) => Math.max(high + 1, yOf(max[column]!), yOf(min[column]!)));
  const point = (column: number, y: number) => `${left + startX + column} ${y.toFixed(2)}`;
  return `M${[
    ...tops.map((high, column) => point(column, high)),
    point(tops.length, tops.at(-1) ?? top),
    point(tops.length, bottoms.at(-1) ?? top),
    ...bottoms.map((bottom, column) => point(column, bottom)).reverse(),
  ].join("L")}Z`;
}
