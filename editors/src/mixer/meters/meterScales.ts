import { dbToFaderPosition, FADER_MAX_DB } from "@corvane/page/project/read";
import { clamp01 } from "@corvane/page/ui";

/** Where levels stand beside a fader, from 0 at the bottom to 1. */
export interface MeterScale {
  positionOf(db: number): number;
  readonly marks: readonly { readonly db: number; readonly label: string }[];
}

const SILENCE_DB = -120;
/** Readouts and thin bars show nothing below it. */
export const METER_FLOOR_DB = -60;
export const MASTER_FLOOR_DB = -40;

const markedAt = (...levels: readonly number[]) =>
  levels.map((db) => ({ db, label: db > 0 ? `+${db}` : `${db}`.replace("-", "−") }));

export const FADER_SCALE: MeterScale = {
  positionOf: dbToFaderPosition,
  marks: markedAt(6, 0, -6, -12, -18, -24, -48),
};

export const MASTER_SCALE: MeterScale = {
  positionOf: (db) => clamp01((db - MASTER_FLOOR_DB) / -MASTER_FLOOR_DB),
  marks: markedAt(0, -6, -12, -24, -36),
};

export function linearToMeterDb(level: number): number {
  if (!Number.isFinite(level) || level <= 0) return SILENCE_DB;
  return Math.min(FADER_MAX_DB, Math.max(SILENCE_DB, 20 * Math.log10(level)));
}

const RISE = 0.92;
const FALL = 0.18;
/** Smaller moves aren't seen. */
const DEAD_BAND = 0.002;

/** One frame's step towards the target: fast up, slow down. The very same number when nothing has to be painted. */
export function smoothMeterPosition(previous: number, target: number): number {
  const from = clamp01(previous);
  const to = clamp01(target);
  if (from <= DEAD_BAND && to <= DEAD_BAND) return 0;
  const next = from + (to - from) * (to > from ? RISE : FALL);
  if (Math.abs(next - from) < DEAD_BAND && Math.abs(to - from) < DEAD_BAND) return previous;
  return next < DEAD_BAND && to <= DEAD_BAND ? 0 : next;
}

/** `"−12.0"`, `"0.0"`, `"+2.5"`, and `"−∞"` for what isn't heard. */
export function formatPeakDb(db: number): string {
  if (!Number.isFinite(db) || db <= METER_FLOOR_DB) return "−∞";
  if (Math.abs(db) < 0.05) return "0.0";
  return `${db > 0 ? "+" : "−"}${Math.abs(db).toFixed(1)}`;
}
