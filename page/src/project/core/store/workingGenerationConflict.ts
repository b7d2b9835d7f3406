/*
 * Guards a durable change against a project that has moved on since the change was planned. The
 * caller passes the generation it planned on, and any difference from the present one throws an
 * error that carries both.
 */
import { isClockValue, type WorkingGeneration } from "@corvane/project-ops";

/** The project moved on since the change was planned. Planned anew on the present state, it may well succeed. */
export class WorkingGenerationConflictError extends Error {
  override readonly name = "WorkingGenerationConflictError";
  readonly code = "REVISION_CONFLICT";
  readonly retryable = true;
  readonly expectedWorkingGeneration: WorkingGeneration;
  readonly actualWorkingGeneration: WorkingGeneration;

  constructor(expected: WorkingGeneration, actual: WorkingGeneration) {
    super(`Working generation conflict: expected ${expected}, found ${actual}`);
    this.expectedWorkingGeneration = expected;
    this.actualWorkingGeneration = actual;
  }
}

export function assertWorkingGenerationMatches(expected: unknown, actual: WorkingGeneration): void {
  // A missing or malformed value is the caller's mistake, so it throws a plain Error without the
  // retryable mark.
  if (!isClockValue(expected)) throw new Error("expectedWorkingGeneration is required for durable apply");
  if (expected !== actual) throw new WorkingGenerationConflictError(expected as WorkingGeneration, actual);
}
