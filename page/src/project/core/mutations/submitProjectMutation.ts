/*
 * Takes changes to the project from the callers and brings them, in order, to the durable write.
 * Operations known beforehand are shown at once and wait for their turn; an edit may instead join
 * one that is still waiting, and then shares its outcome. Changes that depend on the store's state
 * are planned at their turn, and once more after a conflict. Failures come back as outcomes,
 * except through the commit function, which turns them into errors.
 */
import { matchEdgeFailure, workingGenerationConflict } from "@corvane/agent";
import { type ProjectOperation, ZERO_WORKING_GENERATION } from "@corvane/project-ops";
import { getAppView } from "../../../appState/appView.ts";
import type { IntentPatch } from "../changeIntent.ts";
import type { HistoryOptions } from "../history/recordHistoryStep.ts";
import type { AcceptedWorkingState } from "../projection/acceptedWorkingState.ts";
import { acceptedSessionState, type ProjectSession, projectSessionFor } from "../projectSession.ts";
import type { ProjectMutationReceipt } from "../store/mutationReceipt.ts";
import { assertWorkingGenerationMatches } from "../store/workingGenerationConflict.ts";
import { type DurableMutation, isWorkingGenerationConflict, runDurableMutation } from "./durableMutation.ts";
import {
  ProjectCommitUnknownError,
  type ProjectMutationOutcome,
  ProjectSessionChangedError,
} from "./mutationOutcome.ts";
import { rememberShownContent } from "./shownContent.ts";
import { showIntent } from "./shownIntent.ts";
import { submitChange } from "./submitChange.ts";
import { joinWaitingNotes, keepWaitingNotes, takeWaitingNotes, type WaitingNotes } from "./waitingNotes.ts";

export interface ProjectMutationInput extends DurableMutation {
  /** The change's client operation id. A repeated request carries the same one and is applied once. */
  readonly requestKey?: string;
  /** What is shown until the store has answered. */
  readonly intent?: IntentPatch;
  readonly history?: HistoryOptions;
}

export type ProjectMutationOptions = Omit<ProjectMutationInput, "projectId" | "ops" | "intent">;

/** Changes the project: shown at once, stored when this ends. Fails only over what nobody foresaw. */
export async function submitProjectMutation(input: ProjectMutationInput): Promise<ProjectMutationOutcome> {
  // The key is filled in here, while `input.requestKey` still tells whether the caller brought
  // one.
  const { requestKey = crypto.randomUUID(), intent, history, ...mutation } = input;
  const session = projectSessionFor(input.projectId, getAppView().projectId);
  const isForAnyState = mutation.expectedWorkingGeneration === undefined;
  // Has to be taken before the change queues, while the page still shows what the user edited. A
  // change that expects a certain generation goes without it, and so can't join another.
  const shown = isForAnyState ? rememberShownContent(session, mutation.ops) : undefined;
  const edit = { ops: mutation.ops, intent, history, coalesceKey: mutation.coalesceKey, meter: shown?.meter };
  // Who has a key of his own may ask for just this change again.
  const isJoinable = shown !== undefined && input.requestKey === undefined;
  // An edit that joins submits nothing of its own: the caller gets the promise of the change that
  // was already waiting.
  const joined = isJoinable && joinWaitingNotes(session, edit);
  if (joined) return joined;

  const waiting: WaitingNotes = {
    requestKey,
    edit,
    outcome: submitChange({ session, requestKey, intent, history }, async () => {
      // The operations are fetched only now, since later edits may have joined in the meantime.
      // This reads `waiting`, so the queue must not start the attempt before that constant is
      // assigned.
      const { ops } = takeWaitingNotes(session, waiting);
      return { outcome: await runDurableMutation(session, { ...mutation, ops, shown }, requestKey) };
    }).then(({ outcome }) => outcome),
  };
  // Comes after submitChange, which calls closeWaitingNotes on its way into the queue. Registered
  // earlier, this entry would already be there when that call is made.
  if (isJoinable) keepWaitingNotes(session, waiting);
  return waiting.outcome;
}

/**
 * The named arguments are spread last, so they win over fields of the same name in the options.
 */
export const submitProjectOps = (
  projectId: string,
  ops: readonly ProjectOperation[],
  intent: IntentPatch | undefined,
  options: ProjectMutationOptions = {},
): Promise<ProjectMutationOutcome> => submitProjectMutation({ ...options, projectId, ops, intent });

/** For whoever needs the change to be stored: everything else is an error. */
export async function commitProjectMutation(input: ProjectMutationInput): Promise<ProjectMutationReceipt> {
  const outcome = await submitProjectMutation(input);
  if (outcome.status === "accepted") return outcome.receipt;
  const { status, requestKey, error } = outcome;
  // Checked before the error is looked at: the change may be stored, so it must not pass for a
  // rejection.
  if (status === "unknown") throw new ProjectCommitUnknownError(requestKey, error);
  const conflict = matchEdgeFailure(workingGenerationConflict, error);
  // A conflict is handed on with both generations. If this call returns, the store's own error is
  // thrown below.
  if (conflict) assertWorkingGenerationMatches(conflict.expected, conflict.actual);
  throw error;
}

interface ProjectMutationPlan {
  readonly ops: readonly ProjectOperation[];
  readonly intent?: IntentPatch;
}

interface PlannedOutcome<Plan> {
  readonly outcome: ProjectMutationOutcome;
  /**
   * Null when no plan came about. A plan that the store rejected is still returned.
   */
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
  const requestKey = crypto.randomUUID();
  const session = projectSessionFor(projectId, getAppView().projectId);

  async function attempt(final: boolean): Promise<PlannedOutcome<Plan>> {
    const reject = (error: unknown) => ({ outcome: { status: "rejected", requestKey, error }, plan: null }) as const;
    // Read anew on each attempt. After a conflict the durable write has tried to re-read the
    // store, so the second plan normally starts from the newer state; if that reading failed, it
    // may start from the old one.
    const accepted = acceptedSessionState(session);
    if (!accepted) return reject(new ProjectSessionChangedError());
    let planned: Plan;
    try {
      planned = plan(session, accepted);
    } catch (error) {
      return reject(error);
    }
    const { ops, intent } = planned;
    if (intent) showIntent(session, requestKey, intent);
    // The generation the plan was made from goes along with the "latest" policy, so both reach the
    // store in one request.
    const mutation = {
      projectId,
      ops,
      expectedWorkingGeneration: accepted.workingGeneration ?? ZERO_WORKING_GENERATION,
      guardPolicy: "latest",
    } as const;
    // With `final` false, a conflict isn't reported as a failure, because another attempt follows.
    const outcome = await runDurableMutation(session, mutation, requestKey, { final });
    const isOutdated = outcome.status === "rejected" && isWorkingGenerationConflict(outcome.error);
    return isOutdated && !final ? attempt(true) : { outcome, plan: planned };
  }

  // The intent isn't passed here, as it is known only once the plan is made. Planning inside the
  // turn lets it see what the changes queued before it have left.
  return submitChange({ session, requestKey, history }, () => attempt(false));
}
