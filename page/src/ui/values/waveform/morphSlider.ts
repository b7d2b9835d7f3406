/*
 * Holds the arithmetic of the morph slider: from pointer to position, from key to position, and
 * whether a position is close to a segment. The index in `MORPH_SEGMENTS` doubles as the position,
 * so reordering the list would change what each position means.
 */
import {
  clampWaveformPosition,
  SYNTH_WAVEFORM_FINE_KEY_STEP,
  SYNTH_WAVEFORM_KEY_STEP,
  SYNTH_WAVEFORM_SNAP_TOLERANCE,
  type SynthWaveform,
} from "@corvane/sound-catalog";

/** In order: each one's place is its position. */
export const MORPH_SEGMENTS: readonly { readonly waveform: SynthWaveform; readonly label: string }[] = [
  { waveform: "sine", label: "Sine" },
  { waveform: "triangle", label: "Triangle" },
  { waveform: "saw", label: "Saw" },
  { waveform: "square", label: "Square" },
];

/** The position under the pointer, where `centers` are the middles of the segments in the same measure as `x`. */
export function morphPositionAt(x: number, centers: readonly number[]): number {
  // Beyond the outer centers, the pointer counts as being on them. The list must not be empty.
  const inside = Math.min(centers.at(-1)!, Math.max(centers[0]!, x));
  const next = Math.max(
    1,
    centers.findIndex((center, index) => index > 0 && inside <= center),
  );
  // With centers at 10, 30, 50 and 70 and x at 40, `next` is 2 and the position 1 + 10 / 20 = 1.5.
  const from = centers[next - 1]!;
  const span = centers[next]! - from;
  // Centers that coincide would mean a division by zero.
  return clampWaveformPosition(span > 0 ? next - 1 + (inside - from) / span : next - 1);
}

export function morphAfterKey(key: string, isFine: boolean, value: number): number | undefined {
  const step = isFine ? SYNTH_WAVEFORM_FINE_KEY_STEP : SYNTH_WAVEFORM_KEY_STEP;
  switch (key) {
    case "ArrowLeft":
      return clampWaveformPosition(value - step);
    case "ArrowRight":
      return clampWaveformPosition(value + step);
    case "Home":
      return 0;
    case "End":
      return MORPH_SEGMENTS.length - 1;
    default:
      return undefined;
  }
}

export const isAtSegment = (position: number, index: number): boolean =>
  Math.abs(position - index) <= SYNTH_WAVEFORM_SNAP_TOLERANCE;
