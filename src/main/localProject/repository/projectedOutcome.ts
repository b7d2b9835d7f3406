import type { ProjectedOutcome, ProjectState } from "@corvane/agent";
import {
  buildProjectProjectionPatch,
  type EngineProjectSnapshot,
  type ProjectProjectionChange,
  projectionChangeFromMutation,
  type WorkingGeneration,
} from "@corvane/project-ops";

/** "known": the project at the base generation. A page that is at another one reads all anew. */
export function projectedState(
  state: ProjectState,
  baseWorkingGeneration: WorkingGeneration | null,
  change: ProjectProjectionChange,
  known?: EngineProjectSnapshot,
): ProjectedOutcome {
  return {
    state,
    transition: { baseWorkingGeneration, resultingWorkingGeneration: state.workingGeneration },
    patch: buildProjectProjectionPatch(state, change, known),
  };
}

export function projectedMutation(
  state: ProjectState,
  baseWorkingGeneration: WorkingGeneration | null,
  impact: Parameters<typeof projectionChangeFromMutation>[0],
  known?: EngineProjectSnapshot,
): ProjectedOutcome {
  return projectedState(state, baseWorkingGeneration, projectionChangeFromMutation(impact), known);
}

/** The state holds two whole snapshots, which the page can do without when it gets the patch. */
export function withoutProjectState<Outcome extends { readonly state: unknown }>({
  state,
  ...rest
}: Outcome): Omit<Outcome, "state"> {
  return rest;
}
