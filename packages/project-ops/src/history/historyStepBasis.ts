import { type AffectedEntityIds, entitySnapshotsOf } from "../guardedInverse.ts";
import type { HistoryMeter, HistoryStepBasis } from "../historyStep.ts";
import type { EngineProjectSnapshot } from "../records.ts";

/** The step that leads from the one snapshot to the other, given what it touched. */
export function buildHistoryStepBasis(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  affected: AffectedEntityIds,
  meter: HistoryMeter,
): HistoryStepBasis {
  return { before: entitySnapshotsOf(before, affected), after: entitySnapshotsOf(after, affected), meter };
}
