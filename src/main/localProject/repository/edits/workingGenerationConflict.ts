/*
 * Refuses a request that was made against an outdated state of a project. The caller's generation
 * is validated, compared with the stored one, and a mismatch is thrown as an error that carries
 * both numbers and a fixed code.
 */
import { requireWorkingGeneration, type WorkingGeneration } from "@corvane/project-ops";
import { requireProjectState } from "../projectStateRows.ts";
import type { LocalProjectStore } from "../store.ts";

/** The request was made against another state of the project than the present one. */
export class LocalWorkingGenerationConflictError extends Error {
  override readonly name = "LocalWorkingGenerationConflictError";
  readonly code = "REVISION_CONFLICT";
  readonly expectedWorkingGeneration: WorkingGeneration;
  readonly actualWorkingGeneration: WorkingGeneration;

  constructor(expected: WorkingGeneration, actual: WorkingGeneration) {
    super(`Working generation conflict: expected ${expected}, found ${actual}`);
    this.expectedWorkingGeneration = expected;
    this.actualWorkingGeneration = actual;
  }
}

/**
 * Without an expected generation nothing is checked, and the project's state isn't even read. Any
 * difference counts, whether the expected number is lower or higher.
 */
export function assertExpectedWorkingGeneration(
  store: LocalProjectStore,
  projectId: string,
  given: WorkingGeneration | undefined,
): void {
  if (given === undefined) return;
  const expected = requireWorkingGeneration(given);
  const { workingGeneration } = requireProjectState(store, projectId);
  if (expected !== workingGeneration) throw new LocalWorkingGenerationConflictError(expected, workingGeneration);
}
