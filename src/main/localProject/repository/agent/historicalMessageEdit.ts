import type {
  AgentRevertCommitted,
  AgentRevertConflict,
  AgentRun,
  HistoricalEditRequest,
  HistoricalEditResult,
} from "@corvane/agent";
import { chatAttachmentPartsWithAssetOf } from "@corvane/agent-contracts";
import { isRecord } from "@corvane/sound-catalog";
import { loadLocalChatMessagesTx, saveLocalChatMessagesTx } from "../chats/localChatMessages.ts";
import { getLocalChat } from "../chats/localChats.ts";
import { requireProjectState } from "../projectStateRows.ts";
import { inTransaction } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { revertAgentMutationsTx } from "./agentReverts.ts";

/**
 * Lets the user say something else at an earlier point of a chat: what followed is dropped, what the agent changed in it
 * is taken back if the user wants that, and a run begins for the new message.
 */
export function prepareHistoricalMessageEdit(
  store: LocalProjectStore,
  request: HistoricalEditRequest,
): HistoricalEditResult {
  return inTransaction(store, () => {
    const run = store.agentRuns.getRun(request.runId);
    return run ? reportPreparedEdit(store, request, run) : prepareEdit(store, request);
  });
}

function prepareEdit(store: LocalProjectStore, request: HistoricalEditRequest): HistoricalEditResult {
  const { projectId, chatId, replacementText, newUserMessageId, runId } = request;
  const chat = getLocalChat(store, projectId, chatId);
  if (!chat) throw new Error(`Local chat not found: ${chatId}`);
  if (chat.metadata?.storage !== "local") throw new Error("Historical message edit requires a local chat");
  if (replacementText.trim() === "") throw new Error("Historical message edit replacement text is required");

  const stored = loadLocalChatMessagesTx(store, projectId, chatId);
  const index = stored.findIndex((message) => isRecord(message) && message.id === request.targetUserMessageId);
  const target = stored[index];
  if (!isRecord(target) || target.role !== "user") {
    throw new Error("Historical message edit target must be a persisted user message");
  }
  const revert = revertAnswers(store, request, stored.slice(index));
  if (revert?.status === "conflict") return { status: "conflict", conflict: revert };

  const parts = [{ type: "text", text: replacementText }, ...chatAttachmentPartsWithAssetOf(target)];
  const messages = [...stored.slice(0, index), { id: newUserMessageId, role: "user", parts }];
  const now = Date.now();
  saveLocalChatMessagesTx(store, { projectId, chatId, messages }, now);
  const run = store.agentRuns.createRun({
    runId,
    projectId,
    chatId,
    userMessageId: newUserMessageId,
    startingWorkingGeneration: requireProjectState(store, projectId).workingGeneration,
    createdAt: now,
  });
  return { status: "prepared", messages, run, ...(revert && { revert }) };
}

/** Nothing when there is nothing to take back, or the user wants to keep it. */
function revertAnswers(
  store: LocalProjectStore,
  { projectId, clientOpId, mode }: HistoricalEditRequest,
  replaced: readonly unknown[],
): AgentRevertCommitted | AgentRevertConflict | undefined {
  if (mode === "keep") return undefined;
  // An answer that was cut off may not be there, but its question is.
  const messageIds = replaced.flatMap((message) =>
    isRecord(message) && typeof message.id === "string" ? message.id : [],
  );
  const references = store.agentRuns.listCommittedReceiptReferencesForMessages(projectId, messageIds);
  if (references.length === 0) return undefined;
  if (!clientOpId) throw new Error("Historical message edit revert clientOpId is required");
  const request = { projectId, clientOpId, canonicalReceiptReferences: references, mode };
  const revert = revertAgentMutationsTx(store, request);
  if (revert.status === "retired") {
    throw new Error(`Historical message edit revert key was discarded: ${clientOpId}`);
  }
  return revert;
}

/** The answer to a request that was carried out before. The page may have asked for another mode the second time. */
function reportPreparedEdit(
  store: LocalProjectStore,
  { projectId, chatId, newUserMessageId, clientOpId, mode }: HistoricalEditRequest,
  run: AgentRun,
): HistoricalEditResult {
  if (run.projectId !== projectId || run.chatId !== chatId || run.userMessageId !== newUserMessageId) {
    throw new Error(`Historical message edit run ID already belongs to another edit: ${run.runId}`);
  }
  const revert = clientOpId ? findEditRevert(store, projectId, clientOpId) : null;
  const committedMode = revert ? (revert.forced ? "force" : "guarded") : "keep";
  return {
    status: "prepared",
    messages: loadLocalChatMessagesTx(store, projectId, chatId),
    run,
    ...(revert && { revert }),
    ...(committedMode !== mode && { committedMode }),
  };
}

/** A revert that is forced after a conflict has the key of the first try with this after it. */
const FORCED_KEY_END = ":force";

function findEditRevert(store: LocalProjectStore, projectId: string, clientOpId: string): AgentRevertCommitted | null {
  const key = clientOpId.endsWith(FORCED_KEY_END) ? clientOpId.slice(0, -FORCED_KEY_END.length) : clientOpId;
  const { agentReverts } = store;
  return agentReverts.replayByKey(projectId, key) ?? agentReverts.replayByKey(projectId, key + FORCED_KEY_END);
}
