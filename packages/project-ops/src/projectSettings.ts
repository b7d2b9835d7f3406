/*
 * Keeps the master level and the loop bounds within their ranges and derives the gain and the
 * update fields from them. The gain is computed from the clamped level, and a partial loop update
 * is filled up from the current range before it is clamped.
 */
import { EDIT_PROJECT_MASTER_VOLUME_DB_MAX, EDIT_PROJECT_MASTER_VOLUME_DB_MIN } from "@corvane/agent-contracts";

export const MIN_LOOP_LENGTH_BEATS = 1;

export function clampMasterVolumeDb(db: number): number {
  // NaN would pass through Math.min and Math.max unchanged. Both infinities end at the maximum
  // too, even the negative one.
  if (!Number.isFinite(db)) return EDIT_PROJECT_MASTER_VOLUME_DB_MAX;
  return Math.min(Math.max(db, EDIT_PROJECT_MASTER_VOLUME_DB_MIN), EDIT_PROJECT_MASTER_VOLUME_DB_MAX);
}

/** The lowest level means silence. */
export function masterVolumeDbToGain(db: number | null | undefined): number {
  const clamped = clampMasterVolumeDb(db ?? 0);
  return clamped === EDIT_PROJECT_MASTER_VOLUME_DB_MIN ? 0 : 10 ** (clamped / 20);
}

export interface LoopRange {
  readonly loopStart: number;
  readonly loopEnd: number;
}

export function clampLoopRange(start: number, end: number): LoopRange {
  const loopStart = Math.max(0, start);
  // The start wins over the end: 8 to 4 becomes 8 to 9.
  return { loopStart, loopEnd: Math.max(loopStart + MIN_LOOP_LENGTH_BEATS, end) };
}

/** The transport's fields that a change of the loop touches, and no others. */
export function loopRangeUpdate(
  current: LoopRange,
  { start, end, enabled }: { readonly start?: number; readonly end?: number; readonly enabled?: boolean },
): Partial<LoopRange & { readonly isLooping: boolean }> {
  // With neither bound given, the result has no bounds at all, so switching the loop on or off
  // doesn't write them.
  const moves = start !== undefined || end !== undefined;
  return {
    ...(moves && clampLoopRange(start ?? current.loopStart, end ?? current.loopEnd)),
    ...(enabled !== undefined && { isLooping: enabled }),
  };
}
