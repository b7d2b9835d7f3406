import { applyProjectOperations } from "../engine.ts";
import type { ProjectOpError } from "../errors.ts";
import type { ProjectOperation } from "../operationForms.ts";
import type { EngineProjectSnapshot } from "../records.ts";
import { operationRefusal } from "./refusals.ts";

/** A list of operations in the making, each found to work on what those before it leave. */
export interface Trial {
  snapshot: EngineProjectSnapshot;
  readonly operations: ProjectOperation[];
}

/** What stays as it is, wholly or in part, and why. */
export interface Refusal {
  readonly id: string;
  readonly reason: string;
}

/** Adds all of the operations or, when it gives a refusal, none. */
export function attemptOperations(trial: Trial, operations: readonly ProjectOperation[]): ProjectOpError | undefined {
  if (operations.length === 0) return undefined;
  try {
    trial.snapshot = applyProjectOperations(trial.snapshot, operations, { guardPolicy: "latest" }).snapshot;
  } catch (error) {
    const refusal = operationRefusal(error);
    if (!refusal) throw error;
    return refusal;
  }
  trial.operations.push(...operations);
  return undefined;
}
