import type { EntitySnapshots } from "./guardedInverse.ts";

/** The project's time signature, as canonical text, on either side of a step. */
export interface HistoryMeter {
  readonly before: string;
  readonly after: string;
}

/** One undoable step: what it touched, before and after. Steps in different meters merge into one without a meter. */
export interface HistoryStepBasis {
  readonly before: EntitySnapshots;
  readonly after: EntitySnapshots;
  readonly meter?: HistoryMeter;
}
