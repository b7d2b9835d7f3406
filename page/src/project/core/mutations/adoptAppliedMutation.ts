import { isKeptStep, readHistoryMeter } from "@corvane/agent";
import { getAppView } from "../../../appState/appView.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { createCurrentValue } from "../../../store/currentValue.ts";
import { type AdoptionOutcome, adoptProjectTransition } from "../adoption/adoptTransition.ts";
import { renderSessionIntents } from "../adoption/publishProjection.ts";
import {
  type ProjectSession,
  projectSessionFor,
  retireAcceptedIntent,
  sessionRereadInFlight,
} from "../projectSession.ts";
import { requireLocalProjectBridge } from "../store/localProjectBridge.ts";
import {
  type AppliedMutation,
  durableReceiptOfApplied,
  durableReceiptOfReplay,
  type ProjectMutationReceipt,
} from "../store/mutationReceipt.ts";
import { rememberOutboxEntry } from "../store/opQueueStore.ts";
import { reportMutationFailed, reportMutationStored } from "./mutationDiagnostics.ts";
import { type AcceptedMutation, historyStepBasisOf } from "./mutationOutcome.ts";
import { rereadAfterUncertainty, scheduleReread } from "./shownIntent.ts";

/** Wakes whoever brings a project's changes to the hosted service. */
export const outboxDrain = createCurrentValue<(projectId: string) => void>();

/**
 * Lets the page follow a change that the store has. Whatever goes wrong here, the change stays stored. What `onAdopted`
 * selects is rendered together with the change.
 */
export async function adoptAppliedMutation(
  session: ProjectSession,
  requestKey: string,
  reply: AppliedMutation,
  onAdopted?: () => void,
): Promise<AcceptedMutation> {
  rememberOutboxEntry(reply);
  outboxDrain.current()?.(reply.operation.projectId);
  const receipt = durableReceiptOfApplied(reply, requestKey);
  reportMutationStored(receipt);

  let adoption: AdoptionOutcome = "reread";
  try {
    retireAcceptedIntent(session, requestKey);
    adoption = adoptProjectTransition(session, reply.transition, reply.patch);
    if (adoption === "reread") await sessionRereadInFlight(session);
    if (adoption === "dropped") await rereadAfterUncertainty(session);
    if (adoption !== "adopted") renderSessionIntents(session);
    onAdopted?.();
  } catch (error) {
    pageLogger.warn("[projectClient] adoption failed after a durable commit; re-reading", error);
    scheduleReread(session);
  }
  const step = reply.step && isKeptStep(reply.step) ? reply.step : historyStepBasisOf(receipt, reply.step);
  // With its meter, the store can name the step again at any time.
  const { clientOpId, metadata } = reply.operation;
  const isStepKept = clientOpId === requestKey && readHistoryMeter(metadata) !== undefined;
  return { status: "accepted", requestKey, receipt, step, isStepKept, adoption };
}

/** Lets the page follow a change that the store has made by another way. */
export async function adoptCommittedMutation(
  reply: AppliedMutation,
  requestKey: string,
): Promise<ProjectMutationReceipt> {
  const session = projectSessionFor(reply.operation.projectId, getAppView().projectId);
  return (await adoptAppliedMutation(session, requestKey, reply)).receipt;
}

/** The receipt of an earlier change; null when the store has no such change. */
export async function replayProjectMutation(
  projectId: string,
  clientOpId: string,
): Promise<ProjectMutationReceipt | null> {
  try {
    const record = await requireLocalProjectBridge().getLocalMutationByClientOpId(projectId, clientOpId);
    if (!record) return null;
    const receipt = durableReceiptOfReplay(record);
    reportMutationStored(receipt);
    return receipt;
  } catch (error) {
    reportMutationFailed(projectId, clientOpId);
    throw error;
  }
}
