import { type EdgeFailure, replayGeneratedIds, workingGenerationConflict } from "@corvane/agent";
import { ReplayGeneratedIdError } from "./repository/replay.ts";
import { LocalWorkingGenerationConflictError } from "./repository/workingGenerationConflict.ts";

/** What the page is told of an error of the store that it can do something about; nothing for any other. */
export function localProjectFailureOf(error: unknown): EdgeFailure | undefined {
  if (error instanceof LocalWorkingGenerationConflictError) {
    const { message, expectedWorkingGeneration: expected, actualWorkingGeneration: actual } = error;
    return { code: workingGenerationConflict.code, message, expected, actual };
  }
  if (error instanceof ReplayGeneratedIdError) return { code: replayGeneratedIds.code, message: error.message };
  return undefined;
}
