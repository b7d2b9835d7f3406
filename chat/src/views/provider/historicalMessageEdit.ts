/*
 * Replaces an earlier user message and starts a new turn from it, keeping or reverting what the
 * agent has done since. An edit goes from submit, by way of a remembered or asked choice, to run,
 * which has the registry prepare it and then sends the prepared run. A conflict parks the edit in
 * the state until the user forces it or goes back to the choice. While a run is under way, isBusy
 * bars start, cancel and submit. An edit with an unknown outcome stays in retries, so that
 * submitting the same words again reuses its ids.
 */
import {
  type AgentMutationTurn,
  EdgeError,
  type HistoricalEditRequest,
  type HistoricalEditResult,
  idTakingBack,
  type RevertedEntity,
} from "@corvane/agent";
import { chatAttachmentPartsWithAssetOf } from "@corvane/agent-contracts";
import { pageLogger } from "@corvane/page/log";
import { postHistoryNotice } from "@corvane/page/project/core";
import { describeRevert, mayOverwrite, refreshAfterRevert } from "@corvane/page/project/edit";
import { getProjectSyncCoordinator } from "@corvane/page/project/sync";
import { sessionStore } from "@corvane/page/session";
import { HISTORICAL_MESSAGE_EDIT_KEY, type UserSettings, type UserSettingsPatch } from "@corvane/page/settings";
import { pickDefined } from "@corvane/sound-catalog";
import { createStore, type StoreApi } from "zustand/vanilla";
import { turnRevertReferences } from "../../review/model/revertOptions.ts";
import type { ChatMessagePart, PointedAt } from "../../session/chatMessage.ts";
import type { AgentChatSession } from "../../session/turn/agentChatSession.ts";
import type { PreparedRun } from "../../session/turn/agentChatSessionConfig.ts";
import type { ChatSessionRegistry } from "../../state/chatSessionRegistry.ts";
import { chatStore } from "../../state/chatSlice.ts";
import { forgetMessageEdit } from "../../state/unsentMessageEdits.ts";
import { isLocalChat, knownChat } from "./chatLookup.ts";
import { chatTaskLists } from "./chatOperations.ts";
import {
  HISTORICAL_EDIT_BUSY,
  HISTORICAL_EDIT_FAILED,
  HISTORICAL_EDIT_UNSYNCED,
  historicalEditErrorMessage,
  isChatMessage,
  isSyncPendingWhileOnline,
} from "./historicalEditGuards.ts";

/** An earlier message in new words. The same ids go with every try, so that the store carries it out once. */
export interface HistoricalEdit {
  readonly targetProjectId: string;
  readonly targetChatId: string;
  readonly targetSession: AgentChatSession;
  readonly targetUserMessageId: string;
  readonly replacementText: string;
  readonly attachments: readonly ChatMessagePart[];
  /** It goes back to that moment, and means the same by "this". */
  readonly pointedAt?: readonly PointedAt[];
  readonly newUserMessageId: string;
  readonly runId: string;
  readonly clientOpId: string;
}

/** What becomes of what the agent has done since. */
export type HistoricalEditChoice = "keep" | "revert";

interface HistoricalEditState {
  readonly editingMessageId: string | null;
  readonly isBusy: boolean;
  readonly error: string | null;
  /** Waits for the user's choice. */
  readonly asked: HistoricalEdit | null;
  /** Can't be reverted without overwriting what the user has changed since. */
  readonly conflict: { readonly edit: HistoricalEdit; readonly entities: readonly RevertedEntity[] } | null;
}

export interface HistoricalEditPorts {
  readonly registry: ChatSessionRegistry;
  /** What the agent has changed in the project, the newest turn first. */
  turns(): readonly AgentMutationTurn[];
  settings(): Pick<UserSettings, "suppress_force_revert_warning">;
  updateUserSettings(patch: UserSettingsPatch): void;
  sendPreparedMessage(edit: HistoricalEdit, preparedRun: PreparedRun): Promise<unknown>;
}

const IDLE: HistoricalEditState = { editingMessageId: null, isBusy: false, error: null, asked: null, conflict: null };
/**
 * Spread into an update, it closes both questions but leaves editingMessageId alone, so the editor
 * stays open.
 */
const CLOSED = { asked: null, conflict: null };

interface HistoricalMessageEditor {
  readonly state: StoreApi<HistoricalEditState>;
  start(messageId: string): void;
  cancel(): void;
  submit(messageId: string, text: string): Promise<void>;
  choose(choice: HistoricalEditChoice, remember: boolean): Promise<void>;
  /** Back to the message. */
  closeChoice(): void;
  force(remember: boolean): Promise<void>;
  /** Back to the choice: the changes can still be kept. */
  closeConflict(): void;
}

/** Lets the user go on from an earlier message of a chat that is kept on this device. */
export function createHistoricalMessageEditor(ports: HistoricalEditPorts): HistoricalMessageEditor {
  const { registry } = ports;
  const state = createStore<HistoricalEditState>(() => IDLE);
  const { getState: get, setState: set } = state;
  /** By chat and message: those of which nobody knows whether the store has carried them out. */
  const retries = new Map<string, HistoricalEdit>();

  /** `agreed` is what the user was asked about before a revert by force. */
  async function run(
    edit: HistoricalEdit,
    mode: HistoricalEditRequest["mode"],
    agreed?: readonly RevertedEntity[],
  ): Promise<void> {
    // Happens before the first await, so a second click finds neither a question to answer nor an
    // idle editor.
    set({ ...CLOSED, isBusy: true, error: null });
    try {
      let result = await prepare(edit, mode);
      let inTheWay = agreed;
      const { suppress_force_revert_warning: forceOnConflict } = ports.settings();
      // The first try also tells what is in the way now. A second one by force follows only if the
      // user's agreement or the setting covers that conflict; otherwise the conflict is shown.
      if (result.status === "conflict" && mayOverwrite(result.conflict, { agreed, forceOnConflict })) {
        // What is in the way now replaces the agreed list, so that the notice speaks of what the
        // forced revert really met.
        inTheWay = result.conflict.affectedEntities;
        result = await prepare(edit, "force");
      }
      // The store has answered, be it with a conflict, so the outcome is no longer in doubt. A
      // later submit of this message gets new ids.
      retries.delete(retryKey(edit));
      if (result.status === "conflict") {
        set({ conflict: { edit, entities: result.conflict.affectedEntities } });
        return;
      }
      tellWhatWasCommitted(result, inTheWay);
      // The prepared history replaces the session's messages before the new one is sent. Entries
      // without the shape of a message are left out.
      edit.targetSession.setMessages(result.messages.filter(isChatMessage));
      const isSent = await sendPrepared(edit, result);
      if (isSent) forgetMessageEdit(edit.targetUserMessageId);
      // When sending failed, editingMessageId stays set and the unsent words are not forgotten, so
      // the user can try again from the open editor.
      set(isSent ? { ...CLOSED, editingMessageId: null } : { error: HISTORICAL_EDIT_FAILED });
    } catch (error) {
      pageLogger.warn("[ChatProvider] An earlier message could not be edited:", error);
      // An EdgeError counts as an answer, so the edit isn't noted for a retry. After any other
      // error, such as a lost connection, the store may have carried it out, and the next try must
      // bring the same ids.
      if (!(error instanceof EdgeError)) retries.set(retryKey(edit), edit);
      set({ error: historicalEditErrorMessage(error) });
    } finally {
      set({ isBusy: false });
    }
  }

  const prepare = (edit: HistoricalEdit, mode: HistoricalEditRequest["mode"]): Promise<HistoricalEditResult> =>
    registry.prepareHistoricalMessageEdit({
      projectId: edit.targetProjectId,
      chatId: edit.targetChatId,
      targetUserMessageId: edit.targetUserMessageId,
      replacementText: edit.replacementText,
      newUserMessageId: edit.newUserMessageId,
      runId: edit.runId,
      mode,
      clientOpId: revertKey(edit, mode === "force"),
    });

  /** The run exists by now: it must not stay open when nothing is sent. */
  async function sendPrepared(edit: HistoricalEdit, { run, revert, messages }: PreparedEdit): Promise<boolean> {
    const preparedRun: PreparedRun = { runId: run.runId, userMessageId: run.userMessageId };
    try {
      // The order matters: project and task lists go back first, so that the new turn doesn't
      // begin from the later state. If either step throws, the message isn't sent and the prepared
      // run is marked as failed.
      if (revert) await followRevert(edit, revert.forced);
      const chat = { chatId: edit.targetChatId, projectId: edit.targetProjectId };
      await chatTaskLists.goBackTo(messages.filter(isChatMessage), chat);
      await ports.sendPreparedMessage(edit, preparedRun);
      return true;
    } catch (error) {
      pageLogger.error("[ChatProvider] An edited message could not be sent:", error);
      const text = "Unable to start the edited message. Please try again.";
      await edit.targetSession.failPreparedHistoricalEdit(preparedRun, text);
      return false;
    }
  }

  const canEdit = (): boolean => {
    const chat = openChat();
    // A chat without a session passes here as not busy; submit makes sure that there is one.
    return !!chat && isLocalChat(knownChat(chat.chatId, chat.projectId)) && !registry.getSession(chat.chatId)?.isBusy();
  };

  return {
    state,
    start(messageId) {
      if (canEdit() && !get().isBusy) set({ ...CLOSED, error: null, editingMessageId: messageId });
    },
    // Ignored during a run, which would go on regardless and write its result into the state.
    cancel() {
      if (!get().isBusy) set(IDLE);
    },
    async submit(messageId, text) {
      const { isBusy, editingMessageId } = get();
      const chat = openChat();
      // A blank text or a message that is no longer being edited is ignored without a word; the
      // checks below give an error instead.
      if (!chat || isBusy || messageId !== editingMessageId || !text.trim()) return;
      const session = registry.getSession(chat.chatId);
      // A message that waited may have begun its turn since the editor was opened.
      if (session?.isBusy()) return set({ error: HISTORICAL_EDIT_BUSY });
      // Covers a missing session too, as its projectId is then undefined and can't equal that of
      // the open chat.
      if (session?.projectId !== chat.projectId || !canEdit()) return set({ error: HISTORICAL_EDIT_FAILED });
      if (isSyncPendingWhileOnline()) return set({ error: HISTORICAL_EDIT_UNSYNCED });
      const known = retries.get(retryKey({ targetChatId: chat.chatId, targetUserMessageId: messageId }));
      // The same words are the same operation: ids, files and pointedAt are reused, and only the
      // session is replaced by the current one. Changed words make a new edit with new ids.
      const edit =
        known?.replacementText === text
          ? { ...known, targetSession: session }
          : newHistoricalEdit(session, messageId, text, ports.turns());
      const choice = rememberedChoice();
      if (choice) await run(edit, modeOf(choice));
      else set({ asked: edit, error: null });
    },
    // With no edit waiting nothing happens, not even the remembering.
    async choose(choice, remember) {
      const edit = get().asked;
      if (!edit) return;
      if (remember) localStorage.setItem(HISTORICAL_MESSAGE_EDIT_KEY, choice);
      await run(edit, modeOf(choice));
    },
    closeChoice: () => set({ asked: null }),
    async force(remember) {
      const { conflict } = get();
      if (!conflict) return;
      if (remember) ports.updateUserSettings({ suppress_force_revert_warning: true });
      // Passes "guarded" and not "force": the project may have changed since the user was asked,
      // so run looks at the conflict afresh and weighs it against the entities agreed to.
      await run(conflict.edit, "guarded", conflict.entities);
    },
    // The same edit is asked about again, with its ids unchanged.
    closeConflict: () => set(({ conflict }) => ({ conflict: null, asked: conflict?.edit ?? null })),
  };
}

/**
 * For the id "a1" a guarded try goes out as "a1" and a forced one as "a1:force". Under one key the
 * forced try could be taken for a repeat of the guarded one. followRevert builds the key again
 * from what was committed, so both must use this function.
 */
const revertKey = ({ clientOpId }: HistoricalEdit, isForced: boolean) =>
  isForced ? `${clientOpId}:force` : clientOpId;

type PreparedEdit = Extract<HistoricalEditResult, { status: "prepared" }>;

function openChat(): { readonly chatId: string; readonly projectId: string } | null {
  const { currentChatId: chatId } = chatStore.getState();
  const { projectId } = sessionStore.getState();
  return chatId && projectId ? { chatId, projectId } : null;
}

/**
 * The separator keeps the ids apart: without it, "a" with "bc" and "ab" with "c" would give the
 * same key.
 */
const retryKey = ({
  targetChatId,
  targetUserMessageId,
}: Pick<HistoricalEdit, "targetChatId" | "targetUserMessageId">) => `${targetChatId}\0${targetUserMessageId}`;

function newHistoricalEdit(
  session: AgentChatSession,
  messageId: string,
  replacementText: string,
  turns: readonly AgentMutationTurn[],
): HistoricalEdit {
  const { messages } = session.getSnapshot();
  const index = messages.findIndex(({ id }) => id === messageId);
  const message = messages[index];
  // The edited message and all after it. For u1, a1, u2, a2 and an edit of u2 these are u2 and a2,
  // so only turns whose assistant message is a2 are taken back.
  const dropped = new Set(messages.slice(index).map(({ id }) => id));
  // Worked out once, when the edit is made, and put into clientOpId. A retry thus names the same
  // turns, even if the list of turns has changed since.
  const takenBack = turnRevertReferences(turns.filter(({ assistantMessageId }) => dropped.has(assistantMessageId)));
  return {
    targetProjectId: session.projectId,
    targetChatId: session.chatId,
    targetSession: session,
    targetUserMessageId: messageId,
    replacementText,
    attachments: chatAttachmentPartsWithAssetOf(message) as ChatMessagePart[],
    ...pickDefined({ pointedAt: message?.metadata?.pointedAt }),
    newUserMessageId: crypto.randomUUID(),
    runId: crypto.randomUUID(),
    clientOpId: idTakingBack(crypto.randomUUID(), takenBack.toReversed()),
  };
}

/**
 * A revert begins guarded; whether it may go by force is decided in run.
 */
const modeOf = (choice: HistoricalEditChoice) => (choice === "keep" ? "keep" : "guarded");

/**
 * Any other stored value counts as no choice, and the user is asked.
 */
function rememberedChoice(): HistoricalEditChoice | null {
  const stored = localStorage.getItem(HISTORICAL_MESSAGE_EDIT_KEY);
  return stored === "keep" || stored === "revert" ? stored : null;
}

/**
 * Can post two notices: one on what describeRevert has to say about the revert, and one when
 * committedMode shows that an earlier try had already been applied.
 */
function tellWhatWasCommitted({ committedMode, revert }: PreparedEdit, inTheWay?: readonly RevertedEntity[]): void {
  const left = revert && describeRevert(revert, inTheWay);
  if (left) postHistoryNotice({ type: "info", message: left });
  if (!committedMode) return;
  const message =
    committedMode === "keep"
      ? "Your earlier edit was already applied without undoing the later changes."
      : "Your earlier undo was already applied.";
  postHistoryNotice({ type: "info", message });
}

/** The revert has to reach the hosted service, whether the page could show it or not. */
async function followRevert(edit: HistoricalEdit, isForced: boolean): Promise<void> {
  const { targetProjectId: projectId } = edit;
  try {
    // Only the open project is refreshed on the page; the user may have switched to another one
    // during the request.
    if (sessionStore.getState().projectId === projectId) await refreshAfterRevert(projectId, revertKey(edit, isForced));
  } finally {
    // Runs even if the refresh throws. The error then goes on to sendPrepared, which fails the run
    // instead of sending the message.
    getProjectSyncCoordinator().kickDrain(projectId);
  }
}
