import type { ProjectedOutcome, ProjectState } from "@corvane/agent";
import {
  buildProjectProjectionPatch,
  type ProjectProjectionChange,
  projectionChangeFromMutation,
  type WorkingGeneration,
} from "@corvane/project-ops";

export function projectedState(
  state: ProjectState,
  baseWorkingGeneration: WorkingGeneration | null,
  change: ProjectProjectionChange,
): ProjectedOutcome {
  return {
    state,
    transition: { baseWorkingGeneration, resultingWorkingGeneration: state.workingGeneration },
    patch: buildProjectProjectionPatch(state, change),
  };
}

export function projectedMutation(
  state: ProjectState,
  baseWorkingGeneration: WorkingGeneration | null,
  impact: Parameters<typeof projectionChangeFromMutation>[0],
): ProjectedOutcome {
  return projectedState(state, baseWorkingGeneration, projectionChangeFromMutation(impact));
}

/** The state holds two whole snapshots, which the page can do without when it gets the patch. */
export function withoutProjectState<Outcome extends { readonly state: unknown }>({
  state,
  ...rest
}: Outcome): Omit<Outcome, "state"> {
  return rest;
}
