/*
 * Translates errors of the store into failures that can cross to the page, where an error's class
 * would be lost. The classes are told apart here, in the process that threw them, and the codes
 * come from the same declarations that the page matches against. Errors without a translation stay
 * as they are.
 */
import {
  agentRevertRejected,
  confirmNotContiguous,
  confirmStatusConflict,
  type EdgeFailure,
  mutationGivenUp,
  replayGeneratedIds,
  workingGenerationConflict,
} from "@corvane/agent";
import { AgentRevertRejectedError } from "./repository/agent/agentRevertError.ts";
import { MutationGivenUpError } from "./repository/edits/repeatedMutation.ts";
import { LocalWorkingGenerationConflictError } from "./repository/edits/workingGenerationConflict.ts";
import { ReplayGeneratedIdError } from "./repository/replay.ts";
import { ConfirmStatusConflictError } from "./repository/sync/confirmation.ts";
import { ConfirmNotContiguousError } from "./repository/sync/remoteHistory.ts";

/** What the page is told of an error of the store that it can do something about; nothing for any other. */
export function localProjectFailureOf(error: unknown): EdgeFailure | undefined {
  // The page needs both generations as numbers, under the shorter names that the declared failure
  // uses.
  if (error instanceof LocalWorkingGenerationConflictError) {
    const { message, expectedWorkingGeneration: expected, actualWorkingGeneration: actual } = error;
    return { code: workingGenerationConflict.code, message, expected, actual };
  }
  if (error instanceof MutationGivenUpError) return { code: mutationGivenUp.code, message: error.message };
  if (error instanceof ReplayGeneratedIdError) return { code: replayGeneratedIds.code, message: error.message };
  if (error instanceof AgentRevertRejectedError) return { code: agentRevertRejected.code, message: error.message };
  if (error instanceof ConfirmStatusConflictError) {
    return { code: confirmStatusConflict.code, message: error.message, status: error.status };
  }
  // With confirmed 5 and remote 7, the page can tell that revision 6 is what it lacks.
  if (error instanceof ConfirmNotContiguousError) {
    const { message, confirmed, remote } = error;
    return { code: confirmNotContiguous.code, message, confirmed, remote };
  }
  // Undefined makes the caller pass the error on as a plain one.
  return undefined;
}
