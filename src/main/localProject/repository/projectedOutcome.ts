import {
  buildProjectProjectionPatch,
  type ProjectProjectionChange,
  type ProjectProjectionPatch,
  projectionChangeFromMutation,
  type WorkingGeneration,
} from "@corvane/project-ops";
import type { ProjectState } from "./records/projectState.ts";

/** How a step left the project, as the page is told of it. */
export interface ProjectedOutcome {
  readonly state: ProjectState;
  readonly transition: {
    /** Null when the outcome only repeats an earlier one. */
    readonly baseWorkingGeneration: WorkingGeneration | null;
    readonly resultingWorkingGeneration: WorkingGeneration;
  };
  readonly patch: ProjectProjectionPatch;
}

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
