// A track's volume is the position of its fader. This is the one way from there to decibels and back.

/** Where the fader leaves the level as it is. */
export const FADER_UNITY_POSITION = 0.85;
export const FADER_MAX_DB = 6;
/** At or below it nothing is heard. */
export const FADER_FLOOR_DB = -70;
/** Below it the fader moves faster, so that the end of its travel isn't wasted on what is hardly heard. */
export const FADER_KNEE_DB = -24;
/** How far the fader moves for one decibel above the knee. */
export const FADER_DB_SLOPE = (1 - FADER_UNITY_POSITION) / FADER_MAX_DB;
export const FADER_KNEE_POSITION = FADER_UNITY_POSITION + FADER_KNEE_DB * FADER_DB_SLOPE;

const SILENT_POSITION = 0.0001;

export function faderPositionToDbRaw(position: number): number {
  const place = Math.min(Math.max(position, 0), 1);
  if (!(place > SILENT_POSITION)) return Number.NEGATIVE_INFINITY;
  if (place >= FADER_KNEE_POSITION) return (place - FADER_UNITY_POSITION) / FADER_DB_SLOPE;
  return FADER_FLOOR_DB + (place / FADER_KNEE_POSITION) * (FADER_KNEE_DB - FADER_FLOOR_DB);
}

export const faderPositionToDb = (position: number): number =>
  Math.min(Math.max(faderPositionToDbRaw(position), FADER_FLOOR_DB), FADER_MAX_DB);

/** With one decimal; null when nothing is heard. */
export function faderPositionToDisplayDb(position: number): number | null {
  const db = Math.round(faderPositionToDbRaw(position) * 10) / 10;
  // A position just below unity isn't "-0".
  return db > FADER_FLOOR_DB ? db + 0 : null;
}

export function dbToFaderPosition(db: number): number {
  if (!Number.isFinite(db) || db <= FADER_FLOOR_DB) return 0;
  if (db >= FADER_MAX_DB) return 1;
  if (db >= FADER_KNEE_DB) return FADER_UNITY_POSITION + db * FADER_DB_SLOPE;
  return (FADER_KNEE_POSITION * (db - FADER_FLOOR_DB)) / (FADER_KNEE_DB - FADER_FLOOR_DB);
}

export function faderPositionToGain(position: number): number {
  const db = faderPositionToDbRaw(position);
  return db > FADER_FLOOR_DB ? 10 ** (db / 20) : 0;
}

/** Without its unit: `"+2.0"`, `"0"`, `"−6.0"`, `"−∞"`. */
export function formatDbLabel(db: number): string {
  if (!Number.isFinite(db) || db <= -69.95) return "−∞";
  if (Math.abs(db) < 0.05) return "0";
  return `${db > 0 ? "+" : "−"}${Math.abs(db).toFixed(1)}`;
}

/** From -1, all the way left, to 1. */
export const clampPan = (pan: number): number => (Number.isFinite(pan) ? Math.min(Math.max(pan, -1), 1) : 0);

/** `"13L"`, `"C"`, `"50R"` */
export function formatPanLabel(pan: number): string {
  const place = clampPan(pan);
  const steps = Math.round(Math.abs(place) * 50);
  if (steps === 0) return "C";
  return `${steps}${place < 0 ? "L" : "R"}`;
}
