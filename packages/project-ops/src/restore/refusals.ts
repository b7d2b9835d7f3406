import { z } from "zod";
import { ProjectOpError } from "../errors.ts";

/**
 * The refusal that a failure of the engine stands for; none when it is anything else. The sound catalog judges lanes
 * and fails with errors of its own, which say no more than that the lane doesn't fit the project as it is now.
 */
export function operationRefusal(error: unknown): ProjectOpError | undefined {
  if (error instanceof ProjectOpError) return error;
  if (error instanceof z.ZodError) return new ProjectOpError(error.issues[0]?.message ?? error.message, "22023");
  // A fault of the program is an error of a more special kind.
  return error instanceof Error && error.constructor === Error ? new ProjectOpError(error.message, "22023") : undefined;
}
