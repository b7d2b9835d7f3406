import type { ProjectedOutcome } from "@corvane/agent";
import type { ProjectProjectionPatch } from "@corvane/project-ops";
import type { AcceptedWorkingState } from "../projection/acceptedWorkingState.ts";

/** From which working generation to which a change led. */
export type WorkingStateTransition = ProjectedOutcome["transition"];

/** Whether the patch fits on the state, or what else its transition is to it. A gap means that changes were missed. */
export function classifyTransition(
  accepted: Pick<AcceptedWorkingState, "workingGeneration"> | null,
  { baseWorkingGeneration, resultingWorkingGeneration }: WorkingStateTransition,
  { entityBootstrap }: Pick<ProjectProjectionPatch, "entityBootstrap">,
): "apply" | "duplicate" | "stale" | "gap" {
  if (!accepted || entityBootstrap) return "gap";
  const { workingGeneration } = accepted;
  if (workingGeneration === null) return "apply";
  if (resultingWorkingGeneration < workingGeneration) return "stale";
  if (baseWorkingGeneration === workingGeneration) return "apply";
  return resultingWorkingGeneration === workingGeneration ? "duplicate" : "gap";
}
