/*
 * Submits a change whose operations are computed from the accepted state when its turn comes. The
 * plan is written against the generation it was made from. If the store reports a conflict, the
 * state is read again and the plan function runs a second time, after which the outcome stands
 * whatever it is. Both attempts run within one turn of the session's queue.
 */
import { type ProjectOperation, ZERO_WORKING_GENERATION } from "@corvane/project-ops";
import { getAppView } from "../../../appState/appView.ts";
import type { IntentPatch } from "../changeIntent.ts";
import type { HistoryOptions } from "../history/recordHistoryStep.ts";
import type { AcceptedWorkingState } from "../projection/acceptedWorkingState.ts";
import { acceptedSessionState, type ProjectSession, projectSessionFor } from "../projectSession.ts";
import { isWorkingGenerationConflict, runDurableMutation } from "./durableMutation.ts";
import { ProjectSessionChangedError } from "./mutationErrors.ts";
import type { ProjectMutationOutcome } from "./mutationOutcome.ts";
import { showIntent } from "./shownIntent.ts";
import { submitChange } from "./submitChange.ts";

interface ProjectMutationPlan {
  readonly ops: readonly ProjectOperation[];
  readonly intent?: IntentPatch;
}

interface PlannedOutcome<Plan> {
  readonly outcome: ProjectMutationOutcome;
  readonly plan: Plan | null;
}

/**
 * For a change that has to be worked out from what the store has. If the project moves on meanwhile, it is planned
 * once more: the plan function has to begin anew each time.
 */
export function submitPlannedProjectMutation<Plan extends ProjectMutationPlan>(
  projectId: string,
  plan: (session: ProjectSession, accepted: AcceptedWorkingState) => Plan,
  history?: HistoryOptions,
): Promise<PlannedOutcome<Plan>> {
  // Both attempts share this key, so the history step and the shown intent belong to one change.
  // Reusing it works because a conflict wrote nothing.
  const requestKey = crypto.randomUUID();
  const session = projectSessionFor(projectId, getAppView().projectId);

  async function attempt(final: boolean): Promise<PlannedOutcome<Plan>> {
    const reject = (error: unknown) => ({ outcome: { status: "rejected", requestKey, error }, plan: null }) as const;
    const accepted = acceptedSessionState(session);
    if (!accepted) return reject(new ProjectSessionChangedError());
    let planned: Plan;
    try {
      // The plan function has to be synchronous, as its result is used without waiting. If it
      // throws, the change is rejected and nothing is sent.
      planned = plan(session, accepted);
    } catch (error) {
      return reject(error);
    }
    const { ops, intent } = planned;
    // Needed on the second attempt too: the conflict dropped the intent of the first.
    if (intent) showIntent(session, requestKey, intent);
    const mutation = {
      projectId,
      ops,
      expectedWorkingGeneration: accepted.workingGeneration ?? ZERO_WORKING_GENERATION,
    };
    const outcome = await runDurableMutation(session, mutation, requestKey, { final });
    const isOutdated = outcome.status === "rejected" && isWorkingGenerationConflict(outcome.error);
    // A conflict on attempt(false) leads to attempt(true); a conflict there is returned as
    // rejected, along with the second plan.
    return isOutdated && !final ? attempt(true) : { outcome, plan: planned };
  }

  return submitChange({ session, requestKey, history }, () => attempt(false));
}
