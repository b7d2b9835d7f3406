import { z } from "zod";
import { failure, workingGenerationSchema } from "../edge.ts";

/** The project has changed since the page looked at it. */
export const workingGenerationConflict = failure("WORKING_GENERATION_CONFLICT", {
  expected: workingGenerationSchema,
  actual: workingGenerationSchema,
});

/** The change isn't in the project any more, as after a conflict. */
export const mutationGivenUp = failure("MUTATION_GIVEN_UP");

/** The hosted service's history can't be replayed on this device. */
export const replayGeneratedIds = failure("REPLAY_GENERATED_IDS");

export const confirmStatusConflict = failure("CONFIRM_STATUS_CONFLICT", { status: z.string() });

/** Revisions are missing between what this device knows and what it is told. */
export const confirmNotContiguous = failure("CONFIRM_NOT_CONTIGUOUS", { confirmed: z.int(), remote: z.int() });

export const agentRevertRejected = failure("AGENT_REVERT_REJECTED");
