import { clamp01 } from "@corvane/page/ui";
import { limit } from "../drawing/points.ts";

// The pictures of the EQ and the filter have the same size and the same levels.
export const [WIDTH, HEIGHT] = [136, 74];
export const ZERO_DB_Y = HEIGHT / 2;

const BAND_GAIN_DB = 24;
/** A little more than a band's gain, so that its handle is whole at either end. */
const HIGHEST_DB = BAND_GAIN_DB + 0.15 * 2 * BAND_GAIN_DB;

/** A response may leave the picture. */
export const levelY = (db: number): number => ZERO_DB_Y * (1 - db / HIGHEST_DB);
/** What can be grabbed stays in it. */
export const handleY = (db: number): number => levelY(limit(db, -HIGHEST_DB, HIGHEST_DB));

/** The gain of a band, from 0 to 1, at a height on the screen. */
export function bandValueAt(box: { readonly top: number; readonly height: number }, clientY: number): number {
  if (!Number.isFinite(box.top) || !(box.height > 0 && box.height < Infinity)) return 0.5;
  const share = 1 - clamp01((clientY - box.top) / box.height);
  return bandValueOf((share * 2 - 1) * HIGHEST_DB);
}

export const bandValueOf = (gainDb: number): number => clamp01((gainDb + BAND_GAIN_DB) / (2 * BAND_GAIN_DB));
