/*
 * Turns note values such as "1/4T" into seconds or beats at a tempo, and finds the listed division
 * nearest to a given time. The conversions all go through noteDivisionSeconds, so they share its
 * tempo limits and its fallback for unreadable text.
 */
import { clampTempoBpm } from "@corvane/page/api";
import { DELAY_SYNC_DIVISIONS, type DelaySyncDivision, type TrackEffectParams } from "@corvane/sound-catalog";

const DIVISION = /^(\d+)\/(\d+)(\.|T)?$/;
const UNREADABLE_SECONDS = 0.25;

/** Any other text lasts a quarter of a second. */
export const isNoteDivision = (text: string): boolean => DIVISION.test(text.trim());

/** "1/8." at 120 BPM lasts 0.375 s. */
export function noteDivisionSeconds(division: string, tempoBpm: number): number {
  const [, numerator, denominator, mark] = DIVISION.exec(division.trim()) ?? [];
  // Text that doesn't match leaves NaN here, which fails this comparison just as a zero
  // denominator does; a plain `<= 0` would let NaN through.
  if (!(Number(denominator) > 0)) return UNREADABLE_SECONDS;
  const length = mark === "." ? 3 / 2 : mark === "T" ? 2 / 3 : 1;
  const beats = (Number(numerator) / Number(denominator)) * 4 * length;
  return (beats * 60) / clampTempoBpm(tempoBpm);
}

export function noteDivisionBeats(division: string, tempoBpm: number): number {
  return (noteDivisionSeconds(division, tempoBpm) * clampTempoBpm(tempoBpm)) / 60;
}

export function nearestNoteDivision(seconds: number, tempoBpm: number): DelaySyncDivision {
  const distance = (division: DelaySyncDivision) => Math.abs(noteDivisionSeconds(division, tempoBpm) - seconds);
  // On a tie the earlier division in the list stays, as only a smaller distance replaces it.
  return DELAY_SYNC_DIVISIONS.reduce((nearest, each) => (distance(each) < distance(nearest) ? each : nearest));
}

/** A delay that follows the tempo has no time of its own. */
export function syncedDelaySeconds(
  { timeSeconds, syncDivision }: Pick<TrackEffectParams["delay"], "timeSeconds" | "syncDivision">,
  tempoBpm: number | undefined,
): number {
  return syncDivision && Number.isFinite(tempoBpm) ? noteDivisionSeconds(syncDivision, tempoBpm!) : timeSeconds;
}
