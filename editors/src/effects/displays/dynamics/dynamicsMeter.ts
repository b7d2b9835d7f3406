import { NO_SIGNAL_LEVEL_DB } from "../../readings/engineReadings.ts";

/** What a compressor or limiter does to the sound, and did in the last second and a half. */
export interface DynamicsMeterState {
  readonly inputDb: number;
  /** Never below 0. */
  readonly gainReductionDb: number;
  /** Oldest first, one for each frame since the signal came. */
  readonly inputHistory: readonly number[];
  readonly grHistory: readonly number[];
  readonly live: boolean;
}

export type DynamicsReading = Pick<DynamicsMeterState, "inputDb" | "gainReductionDb">;

export const DYNAMICS_HISTORY_LENGTH = 96;

const EMPTY_HISTORY: readonly number[] = Object.freeze([]);

export const INITIAL_METER_STATE: DynamicsMeterState = Object.freeze({
  inputDb: NO_SIGNAL_LEVEL_DB,
  gainReductionDb: 0,
  inputHistory: EMPTY_HISTORY,
  grHistory: EMPTY_HISTORY,
  live: false,
});

/** The same record for as long as there is silence. */
export function advanceDynamicsMeter(
  previous: DynamicsMeterState,
  { inputDb, gainReductionDb }: DynamicsReading,
  live: boolean,
  keepsInput: boolean,
): DynamicsMeterState {
  if (live) {
    const inputHistory = keepsInput ? appendMeterHistory(previous.inputHistory, inputDb) : EMPTY_HISTORY;
    const grHistory = appendMeterHistory(previous.grHistory, gainReductionDb);
    return { inputDb, gainReductionDb, inputHistory, grHistory, live };
  }
  const isSame = !previous.live && previous.inputDb === inputDb && previous.gainReductionDb === gainReductionDb;
  if (isSame && previous.inputHistory.length + previous.grHistory.length === 0) return previous;
  return { inputDb, gainReductionDb, inputHistory: EMPTY_HISTORY, grHistory: EMPTY_HISTORY, live };
}

/** A value that can't be drawn repeats the last one. */
export function appendMeterHistory(
  history: readonly number[],
  value: number,
  limit = DYNAMICS_HISTORY_LENGTH,
): readonly number[] {
  const kept = history.slice(Math.max(0, history.length - limit + 1));
  return [...kept, Number.isFinite(value) ? value : (history.at(-1) ?? 0)];
}
