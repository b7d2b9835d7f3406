import { type AffectedEntityIds, type EntitySnapshots, entitySidesOf } from "./guardedInverse.ts";
import type { EngineProjectSnapshot } from "./records.ts";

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

export const swapStepSides = ({ before, after, meter }: HistoryStepBasis): HistoryStepBasis => ({
  before: after,
  after: before,
  ...(meter && { meter: { before: meter.after, after: meter.before } }),
});

/** The step that leads from the one snapshot to the other, given what it touched. */
export function buildHistoryStepBasis(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  affected: AffectedEntityIds,
  meter: HistoryMeter,
): HistoryStepBasis {
  const [earlier, later] = entitySidesOf(before, after, affected);
  return { before: earlier, after: later, meter };
}
