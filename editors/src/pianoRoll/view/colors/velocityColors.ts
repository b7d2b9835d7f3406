import type { Rgba } from "../../../timeline/colors/colorText.ts";

export type Rgb = readonly [r: number, g: number, b: number];

/** How much of the track's colour a note has: the harder it is struck, the more. */
const velocityBrightness = (velocity: number): number => 0.5 + 0.5 * Math.min(1, Math.max(0, velocity / 127)) ** 1.4;

export interface VelocityColors {
  /** By velocity, from 0 to 127. */
  readonly fills: readonly string[];
  readonly selectedFills: readonly string[];
  /** The line inside a note that parts it from its neighbours, by the same velocities. */
  readonly strokes: readonly string[];
  readonly selectedStrokes: readonly string[];
}

const SELECTED_BRIGHTNESS = 0.3;
const STROKE_INK = 0.22;

/** Made once for a drawing, not for each note. */
export function buildVelocityColors(track: Rgb, background: Rgb, ink: Rgb): VelocityColors {
  const ramp = (extra: number) =>
    Array.from({ length: 128 }, (_, velocity) =>
      mixRgb(background, track, Math.min(1, velocityBrightness(velocity) + extra)),
    );
  const [plain, selected] = [ramp(0), ramp(SELECTED_BRIGHTNESS)];
  const stroke = (fill: Rgb) => rgbText(mixRgb(fill, ink, STROKE_INK));
  return {
    fills: plain.map((fill) => rgbText(fill)),
    selectedFills: selected.map((fill) => rgbText(fill)),
    strokes: plain.map(stroke),
    selectedStrokes: selected.map(stroke),
  };
}

export const mixRgb = (from: Rgb, to: Rgb, share: number): Rgb => {
  const mixed = (index: 0 | 1 | 2) => Math.round(from[index] + (to[index] - from[index]) * share);
  return [mixed(0), mixed(1), mixed(2)];
};

export const rgbText = (color: Rgb, alpha = 1): string =>
  alpha < 1 ? `rgba(${color.join(", ")}, ${alpha})` : `rgb(${color.join(", ")})`;

export const rgbOf = (color: Rgba | null, fallback: Rgb): Rgb => (color ? [color.r, color.g, color.b] : fallback);
