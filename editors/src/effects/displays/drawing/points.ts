import { clamp01 } from "@corvane/page/ui";
import { SPECTRUM_BIN_COUNT, SPECTRUM_FLOOR_DB, spectrumBinHz } from "../feed/effectSpectrum.ts";

export type Point = readonly [x: number, y: number];

/** "0.0", "0.1" and so on. Moving pictures write thousands of numbers each second, nearly all of them inside the picture. */
const TENTHS = Array.from({ length: 2000 }, (_, tenth) => (tenth / 10).toFixed(1));
const coordinate = (value: number): string => TENTHS[Math.round(value * 10)] ?? value.toFixed(1);

/** As the points of an SVG line or area. A tenth of a unit is finer than the screen. */
export const pointList = (points: readonly Point[]): string =>
  points.map(([x, y]) => `${coordinate(x)},${coordinate(y)}`).join(" ");

/** How far a value has come from `low` to `high`, from 0 to 1. */
export const shareOf = (value: number, low: number, high: number): number => clamp01((value - low) / (high - low));

export const limit = (value: number, low: number, high: number): number => Math.min(high, Math.max(low, value));

/** Where a spectrum is drawn: frequencies from left to right, 0 dB at the top. */
export interface SpectrumBox {
  readonly lowestHz: number;
  readonly highestHz: number;
  readonly width: number;
  readonly floorY: number;
  readonly topY: number;
}

/** Makes the points of a spectrum's line. Only the levels change from frame to frame: where the bins lie is worked out once. */
export function createSpectrumLine(
  box: SpectrumBox,
  binCount = SPECTRUM_BIN_COUNT,
): (binsDb: readonly number[]) => string {
  const { lowestHz, highestHz, width, floorY, topY } = box;
  const span = Math.log(highestHz / lowestHz);
  const starts = Array.from({ length: binCount }, (_, index) => {
    const hz = limit(spectrumBinHz(index, binCount), lowestHz, highestHz);
    return `${coordinate(clamp01(Math.log(hz / lowestHz) / span) * width)},`;
  });
  const yOf = (db: number) => floorY - shareOf(db, SPECTRUM_FLOOR_DB, 0) * (floorY - topY);
  return (binsDb) => binsDb.map((db, index) => starts[index] + coordinate(yOf(db))).join(" ");
}
