import {
  type AgentRevertCommitted,
  type AgentRevertConflict,
  type AgentRevertMode,
  type AgentRevertResult,
  EdgeError,
  idTakingBack,
  type RevertedEntity,
} from "@corvane/agent";
import { getAppView } from "../../appState/appView.ts";
import { holdWindow } from "../../desktop/index.ts";
import { pageLogger } from "../../log/pageLogger.ts";
import { adoptMutationResult, refreshWorkingProjection } from "../core/adoption/adoptTransition.ts";
import { recordHistoryStep } from "../core/history/recordHistoryStep.ts";
import { isUnwritten } from "../core/mutations/submitResolvedCommand.ts";
import { createProjectQueue } from "../core/projectQueue.ts";
import { sessionForProject } from "../core/projectSession.ts";
import { getLocalProjectBridge } from "../core/store/localProjectBridge.ts";
import { tellOfPartedRecordings } from "./historyTexts.ts";

export interface AgentRevert {
  readonly projectId: string;
  /** The changes to take back, the newest first. */
  readonly receiptReferences: readonly string[];
  readonly mode: AgentRevertMode;
  /** That of an earlier try whose outcome is unknown: the store then does it once. */
  readonly intentKey?: string;
  /** Takes the changes back even where the user has edited since. What they have recorded goes only when they are asked. */
  readonly forceOnConflict: boolean;
  /** What the user has agreed to lose by force. If more stands in the way by now, they are asked again. */
  readonly agreed?: readonly RevertedEntity[];
}

type RevertOutcome =
  /** "inTheWay": what had stood in the way of a revert by force. */
  | {
      readonly status: "reverted";
      readonly result: AgentRevertCommitted;
      readonly inTheWay?: readonly RevertedEntity[];
    }
  | { readonly status: "conflict"; readonly result: AgentRevertConflict }
  | { readonly status: "retired"; readonly clientOpId: string }
  /** "rejected": nothing was done. "unknown": nobody can say. */
  | { readonly status: "rejected" | "unknown"; readonly error: unknown };

export type AgentRevertOutcome = RevertOutcome & { readonly intentKey: string };

const forceKey = (intentKey: string) => `${intentKey}:force`;

const KEY_SEPARATOR = "\0";

/** By project and changes: the key under which they were asked to be taken back last. */
const agentRevertIntentKeys = new Map<string, string>();

/** Takes back what the agent has done, one request of a project after the other. */
export const queueAgentRevert = (revert: AgentRevert): Promise<AgentRevertOutcome> =>
  runWholeRevert(revert).finally(holdWindow("edit"));

async function runWholeRevert(revert: AgentRevert): Promise<AgentRevertOutcome> {
  const revertKey = [revert.projectId, ...revert.receiptReferences].join(KEY_SEPARATOR);
  const newKey = () => idTakingBack(crypto.randomUUID(), revert.receiptReferences.toReversed());
  const intentKey = revert.intentKey ?? agentRevertIntentKeys.get(revertKey) ?? newKey();
  const outcome = await attemptAgentRevert(revert, revertKey, intentKey);
  if (outcome.status !== "retired") return outcome;
  agentRevertIntentKeys.delete(revertKey);
  return attemptAgentRevert(revert, revertKey, newKey());
}

/** For after a conflict with the hosted service: the store begins anew, and so do the reverts. */
export function forgetAgentRevertIntents(projectId: string): void {
  for (const key of agentRevertIntentKeys.keys()) {
    if (key.startsWith(projectId + KEY_SEPARATOR)) agentRevertIntentKeys.delete(key);
  }
}

/** Lets the page follow a revert that was part of something else, and undo it. */
export async function refreshAfterRevert(projectId: string, clientOpId: string): Promise<void> {
  keepUndoable(projectId, clientOpId);
  const before = getAppView();
  await refresh(projectId);
  tellOfPartedRecordings(before);
}

async function refresh(projectId: string): Promise<void> {
  const session = sessionForProject(projectId);
  if (session) await refreshWorkingProjection(session, "revert");
}

async function attemptAgentRevert(
  revert: AgentRevert,
  revertKey: string,
  intentKey: string,
): Promise<AgentRevertOutcome> {
  agentRevertIntentKeys.set(revertKey, intentKey);
  const send = (mode: AgentRevertMode) =>
    serializeAgentRevert(revert.projectId, () => runAgentRevert(revert, mode, intentKey));
  const isAgreed = revert.agreed && (await isUnwritten(revert.projectId, forceKey(intentKey)));
  const mode = isAgreed ? "guarded" : revert.mode;
  let outcome = await send(mode);
  // Perhaps only the answer was lost. Under the same key, the store does it once.
  if (outcome.status === "unknown") outcome = await send(mode);
  if (outcome.status === "conflict" && mayOverwrite(outcome.result, revert)) {
    const inTheWay = outcome.result.affectedEntities;
    outcome = await send("force");
    if (outcome.status === "unknown") outcome = await send("force");
    if (outcome.status === "reverted") outcome = { ...outcome, inTheWay };
  }
  // Once it is undone, the same changes can be taken back again.
  if (["rejected", "reverted"].includes(outcome.status)) agentRevertIntentKeys.delete(revertKey);
  return { ...outcome, intentKey };
}

const CLIPS_NAMED = 3;

function nameSome(clips: readonly string[]): string {
  const more = clips.length > CLIPS_NAMED ? ` and ${clips.length - CLIPS_NAMED} more` : "";
  return clips.slice(0, CLIPS_NAMED).join(", ") + more;
}

/**
 * What the user should know of a revert, if it has done more or less than they meant. What stood in the way may be only what
 * they have recorded, and no later edit.
 */
export function describeRevert(revert: AgentRevertCommitted, inTheWay?: readonly RevertedEntity[]): string | null {
  const { forced, affectedEntities, leavesNotes, laterCopies = [], cutClips = [] } = revert;
  const hasOverwritten = forced && affectedEntities.length > 0 && (!inTheWay || inTheWay.some(isOverwritten));
  const said = [
    hasOverwritten && "Reverted and overwrote later edits to affected entities.",
    leavesNotes && !hasOverwritten && "Reverted, except for notes that were changed again since.",
    laterCopies.length > 0 && `Copies made since still have what was reverted: ${nameSome(laterCopies)}.`,
    cutClips.length > 0 &&
      `Other clips are in the way, so these came back shorter: ${nameSome(cutClips)}. To get the rest, move the others away first, then pull the edges out.`,
  ];
  return said.filter(Boolean).join(" ") || null;
}

/**
 * Who wants no more questions about later edits hasn't given away what they have sung or played, and who was asked hasn't
 * given away what another person has put in the way meanwhile.
 */
export function mayOverwrite(
  { affectedEntities }: AgentRevertConflict,
  { agreed, forceOnConflict }: Pick<AgentRevert, "agreed" | "forceOnConflict">,
): boolean {
  if (forceOnConflict && !affectedEntities.some(({ isRecorded }) => isRecorded)) return true;
  const known = agreed?.map(({ entityId }) => entityId);
  return known !== undefined && affectedEntities.every(({ entityId }) => known.includes(entityId));
}

/** Whether a revert by force overwrites what was changed in it since, and doesn't just delete it or bring it back. */
export const isOverwritten = ({ deletedName, returningName, goesWithTrack, isRecorded }: RevertedEntity): boolean =>
  deletedName === undefined && returningName === undefined && !goesWithTrack && !isRecorded;

const serializeAgentRevert = createProjectQueue();

async function runAgentRevert(
  { projectId, receiptReferences }: AgentRevert,
  mode: AgentRevertMode,
  intentKey: string,
): Promise<RevertOutcome> {
  const bridge = getLocalProjectBridge();
  if (!bridge) return { status: "rejected", error: new Error("Agent reverts need the desktop project store") };
  const clientOpId = mode === "force" ? forceKey(intentKey) : intentKey;
  const before = getAppView();
  let result: AgentRevertResult;
  try {
    result = await bridge.revertAgentMutations({
      projectId,
      canonicalReceiptReferences: [...receiptReferences],
      clientOpId,
      mode,
    });
  } catch (error) {
    const isRefused = error instanceof EdgeError || (await isUnwritten(projectId, clientOpId));
    return { status: isRefused ? "rejected" : "unknown", error };
  }
  if (result.status === "retired") return result;
  if (result.status === "conflict") return { status: "conflict", result };
  keepUndoable(projectId, clientOpId);
  // The store has it, whatever goes wrong with showing it.
  await followRevert(projectId, result).catch((error) =>
    pageLogger.error("[projectClient] following an agent revert failed", error),
  );
  tellOfPartedRecordings(before);
  return { status: "reverted", result };
}

/**
 * A click on the wrong turn would otherwise lose its music for good. What the revert has changed is asked of the store when
 * it is to be undone.
 */
function keepUndoable(projectId: string, clientOpId: string): void {
  const session = sessionForProject(projectId);
  if (!session) return;
  recordHistoryStep(session, clientOpId, { label: "project", agentRevert: clientOpId })?.({ status: "unknown" });
}

async function followRevert(projectId: string, { transition, patch }: AgentRevertCommitted): Promise<void> {
  if (transition && patch) await adoptMutationResult(sessionForProject(projectId), { transition, patch });
  else await refresh(projectId);
}
