import {
  condensedMessageIds,
  INTERRUPTED_REQUEST_TEXT,
  isRealUserMessage,
  repairInterruptedChatMessages,
} from "@corvane/agent-contracts";
import { describeApiError, getAgentApiService } from "@corvane/page/api";
import { pageLogger } from "@corvane/page/log";
import { createEventChannel } from "@corvane/page/store";
import {
  CHAT_NOT_LOADED,
  type ChatMessage,
  hasEphemeralErrorOfSameChat,
  latestUserMessageId,
  messagesToStore,
  withoutEphemeralErrors,
  withStoredFailure,
} from "../../session/chatMessage.ts";
import { hasOpenCalls, isTurnOpen } from "../../session/openTurn.ts";
import type { AgentChatSession } from "../../session/turn/agentChatSession.ts";
import { chatActivityStore } from "../../state/chatActivitySlice.ts";
import type { ChatSessionRegistry } from "../../state/chatSessionRegistry.ts";
import { chatStore } from "../../state/chatSlice.ts";
import { keepsOptimisticBootstrap } from "./bootstrapMessage.ts";
import { persistenceModeOf } from "./chatLookup.ts";
import { restoreUnsentAttachments } from "./followUpAttachments.ts";
import { describeGoneChat } from "./goneProject.ts";
import { dedupeReplayedAssistantMessages } from "./replayedMessages.ts";

/** A chat that the user has before them. */
interface OpenChat {
  readonly projectId: string;
  readonly chatId: string;
  readonly session: AgentChatSession;
}

interface Visit extends OpenChat {
  loading: Promise<void> | null;
  hasLookedAgain?: boolean;
}

/** All that the chat holds, in place of what is stored. */
export async function persistChatMessages(
  chatId: string | null | undefined,
  messages: readonly ChatMessage[],
): Promise<void> {
  if (chatId) await chatStore.getState().saveChatMessages(chatId, messagesToStore(messages));
}

/**
 * Brings what is stored of a chat into its session, each time the user opens the chat. A save replaces all that is
 * stored, so nothing is sent or saved from a session before that has succeeded.
 */
export class StoredTranscripts {
  readonly #registry: ChatSessionRegistry;
  readonly #liveToolChatIds: () => readonly string[];
  /** The sessions that hold their whole conversation. */
  readonly #complete = new WeakSet<AgentChatSession>();
  readonly #changed = createEventChannel("storedTranscripts");
  #visit: Visit | null = null;
  /** Chats in which somebody has written elsewhere while the agent was at work in them here. */
  readonly #outdated = new Set<string>();
  /** Chats in which the agent was at work here as a new connection began. */
  readonly #unasked = new Set<string>();

  constructor(registry: ChatSessionRegistry, liveToolChatIds: () => readonly string[] = () => []) {
    this.#registry = registry;
    this.#liveToolChatIds = liveToolChatIds;
  }

  subscribe = this.#changed.on;
  /** Whether the messages of the open chat are on their way. */
  getIsLoading = (): boolean => !!this.#visit?.loading;

  isComplete = (session: AgentChatSession | null | undefined): boolean => !!session && this.#complete.has(session);

  /** Does nothing for the chat that is open already, unless its messages could not be loaded. */
  open(chat: OpenChat | null): void {
    const last = this.#visit;
    const isSame = last?.session === chat?.session && last?.projectId === chat?.projectId;
    if (isSame && (!last || last.loading || this.isComplete(last.session))) return;
    if (last && !isSame) this.#leave(last);
    this.#visit = chat && { ...chat, loading: null };
    if (this.#visit) this.#load(this.#visit);
    this.#changed.emit();
  }

  /** Whether the session is the open chat's, whose messages could not be loaded. */
  hasFailed = (session: AgentChatSession | undefined): boolean =>
    !!session && this.#visit?.session === session && !this.#visit.loading && !this.isComplete(session);

  /** Loads the open chat's messages once more, if they aren't there. Answers whether they are then. */
  async ensureLoaded(): Promise<boolean> {
    const visit = this.#visit;
    if (!visit) return false;
    if (this.hasFailed(visit.session)) this.#load(visit);
    await visit.loading;
    return this.isComplete(visit.session);
  }

  /** Shows what was written in the open chat on another device, as soon as the agent is at rest here. */
  async takeInNews(chatId: string): Promise<void> {
    const visit = this.#visit;
    if (visit?.chatId !== chatId || !this.isComplete(visit.session)) return;
    const { session } = visit;
    this.#outdated.add(chatId);
    if (session.isBusy()) return;
    this.#outdated.delete(chatId);
    try {
      const shown = session.getSnapshot().messages;
      const stored = (await getAgentApiService().loadChatMessages(chatId)).messages as ChatMessage[];
      const storedIds = new Set(stored.flatMap((message) => [message.id, ...condensedMessageIds(message)]));
      const isUnchanged = this.#visit === visit && session.getSnapshot().messages === shown && !session.isBusy();
      // Now, or once the turn that has begun meanwhile has ended.
      if (!isUnchanged) return this.takeInNews(chatId);
      // What had been stored and is no longer was taken back where it was written.
      const isUnsaved = ({ id, metadata }: ChatMessage) => !storedIds.has(id) && !metadata?.isHistorical;
      if (withoutEphemeralErrors(shown).some(isUnsaved)) return;
      session.setMessages(withStoredFailure(historical(dedupeReplayedAssistantMessages(stored))));
    } catch (error) {
      pageLogger.warn("[ChatProvider] Failed to load what was written on another device:", error);
    }
  }

  /**
   * For each new connection to the service: what could not be loaded without one can be now, and nobody has told what was
   * written elsewhere meanwhile.
   */
  async catchUp(): Promise<void> {
    const visit = this.#visit;
    if (!visit || visit.loading || !this.isComplete(visit.session)) {
      await this.ensureLoaded();
      return;
    }
    const { projectId, chatId, session } = visit;
    if (persistenceModeOf(projectId, chatId) !== "server") return;
    if (session.isBusy()) {
      this.#unasked.add(chatId);
      return;
    }
    try {
      const { messages } = await getAgentApiService().loadChatMessages(chatId);
      const stored = dedupeReplayedAssistantMessages(messages as ChatMessage[]);
      const shown = new Map(session.getSnapshot().messages.map((message) => [message.id, message]));
      const isNew = (message: ChatMessage) => {
        const known = shown.get(message.id);
        return !known || hasGrown(known, message);
      };
      // Once the turn that has begun meanwhile has ended.
      if (session.isBusy()) this.#unasked.add(chatId);
      else if (stored.some(isNew)) await this.takeInNews(chatId);
    } catch (error) {
      pageLogger.warn("[ChatProvider] Failed to ask for what was written on another device:", error);
    }
  }

  /** The hosted service has the project no more, nor its chats: of the open one, all that is shown stays on this device. */
  async keepHere(): Promise<void> {
    const visit = this.#visit;
    if (visit && this.hasFailed(visit.session) && !visit.hasLookedAgain) {
      // Now it can be said why.
      visit.hasLookedAgain = true;
      await this.ensureLoaded();
    }
    if (!visit || !this.isComplete(visit.session)) return;
    const { projectId, chatId, session } = visit;
    if (persistenceModeOf(projectId, chatId) !== "server") return;
    try {
      await chatStore.getState().keepChatHere(chatId);
    } catch (error) {
      pageLogger.warn("[ChatProvider] The chat of a project that is gone can't be kept:", error);
    }
    await session.saveMessages();
  }

  /** The agent's turn in the chat has ended. */
  rest(chatId: string): void {
    if (this.#outdated.has(chatId)) void this.takeInNews(chatId);
    else if (this.#unasked.delete(chatId)) void this.catchUp();
  }

  /** Saves what the session shows, as far as it may. */
  save(session: AgentChatSession): void {
    if (this.isComplete(session)) void session.saveMessages();
  }

  #load(visit: Visit): void {
    // The agent works in it: it holds more than what is stored.
    if (visit.session.isBusy() && this.isComplete(visit.session)) return;
    visit.loading = this.#fetch(visit).finally(() => {
      visit.loading = null;
      if (this.#visit === visit) this.#changed.emit();
    });
    this.#changed.emit();
  }

  async #fetch(visit: Visit): Promise<void> {
    const { projectId, chatId, session } = visit;
    const { runId: earlierRunId } = session;
    try {
      await this.#registry.awaitProjectReconciliation(projectId);
      if (this.#visit !== visit) return;
      let stored = await chatStore.getState().loadChatMessages(chatId);
      giveBackUnsentMessages(chatId, stored);
      const wasInterrupted = await wasInterruptedHere(chatId, stored);
      const run = chatActivityStore.getState().activityByChatId.get(chatId)?.latestRun;
      if (wasInterrupted && run && hasOpenCalls(stored)) {
        const { runId } = run;
        const isSettled = await this.#registry.settleEndedRun(projectId, { runId, chatId });
        if (isSettled) stored = await chatStore.getState().loadChatMessages(chatId);
      }
      if (this.#visit !== visit) return;
      const hasWorked = session.isBusy() || session.runId !== earlierRunId;
      if (!hasWorked) this.#show(session, stored, wasInterrupted);
      this.#complete.add(session);
    } catch (error) {
      pageLogger.error("[ChatProvider] Failed to load chat messages:", error);
      const deletion = await describeGoneChat(projectId, error);
      if (this.#visit !== visit) return;
      const isSignedOut = describeApiError(error).status === 401;
      // What an earlier try had to say.
      if (!session.isBusy()) session.setMessages(withoutEphemeralErrors(session.getSnapshot().messages));
      if (isSignedOut) session.appendEphemeralError("Session expired. Please sign in again and retry.");
      else if (deletion) session.appendEphemeralError(deletion);
      else session.appendEphemeralError("Failed to load chat messages. Please retry.", CHAT_NOT_LOADED);
    }
  }

  #show(session: AgentChatSession, stored: readonly ChatMessage[], wasInterrupted: boolean): void {
    const { chatId, projectId } = session;
    const replies = dedupeReplayedAssistantMessages(stored);
    const distinct = endEarlierTurn(chatId, replies);
    if (this.#registry.reopenQuestion(session, distinct)) {
      session.setMessages(historical(distinct));
      return;
    }
    // What the service has of a chat may be another device's turn: only that one may end it.
    const mayGoOn = !wasInterrupted && persistenceModeOf(projectId, chatId) === "server";
    const { messages, hadInProgressTools } =
      mayGoOn || this.#liveToolChatIds().includes(chatId)
        ? { messages: distinct, hadInProgressTools: false }
        : repairInterruptedChatMessages(
            distinct,
            chatId,
            wasInterrupted ? "always" : "if-in-progress",
            noticeOfLatestRun(chatId),
          );
    const loaded = historical(messages as ChatMessage[]);
    const shown = session.getSnapshot().messages;
    if (holdsMore(session, shown, loaded)) {
      const isOwnSummary = shown.some(isSummary) && !loaded.some(isSummary);
      if (!isOwnSummary || persistenceModeOf(projectId, chatId) !== "client") return;
    } else {
      session.setMessages(withStoredFailure(loaded));
      if (!hadInProgressTools && distinct === replies) return;
    }
    this.#complete.add(session);
    this.save(session);
  }

  /** What a turn has left open in a chat is closed when the user leaves it. */
  #leave({ chatId, session }: Visit): void {
    if (this.#registry.getSession(chatId) !== session || session.isBusy() || !this.isComplete(session)) return;
    const { messages } = session.getSnapshot();
    if (!hasOpenCalls(messages) || mayGoOnElsewhere(session)) return;
    session.setMessages(repairInterruptedChatMessages(messages, chatId, "always").messages as ChatMessage[]);
    this.save(session);
  }
}

/** What an earlier page was about to send as it ended is the user's to send again. */
function giveBackUnsentMessages(chatId: string, stored: readonly ChatMessage[]): void {
  const { sendingByMessageId, endSending, setComposerDraft } = chatStore.getState();
  for (const [messageId, { text, isLeftBehind, projectId, attachments, ...sending }] of sendingByMessageId) {
    if (sending.chatId !== chatId || !isLeftBehind) continue;
    const draft = chatStore.getState().composerDraftsByChatId.get(chatId) ?? "";
    const isStored = stored.some(({ id }) => id === messageId);
    // As a paragraph of its own: a short text may also begin another one.
    const isInDraft = `\n\n${draft.trim()}\n\n`.includes(`\n\n${text.trim()}\n\n`);
    if (!isStored && text.trim() && !isInDraft) {
      setComposerDraft(chatId, [text, draft].filter(Boolean).join("\n\n"));
    }
    // An earlier version has kept the text alone.
    if (!isStored && attachments) restoreUnsentAttachments({ projectId, chatId }, attachments, stored);
    endSending(messageId);
  }
}

/** This device has begun the latest turn, and something ended it before the agent was done. */
async function wasInterruptedHere(chatId: string, stored: readonly ChatMessage[]): Promise<boolean> {
  // An earlier turn may be open as well.
  const { hadInProgressTools } = repairInterruptedChatMessages(stored, chatId, "never");
  if (!hadInProgressTools && !isTurnOpen(stored)) return false;
  await chatActivityStore
    .getState()
    .refreshLatestRuns()
    .catch((error) => pageLogger.warn("[ChatProvider] Couldn't read how the latest turn ended:", error));
  const run = chatActivityStore.getState().activityByChatId.get(chatId)?.latestRun;
  if (!run || run.userMessageId !== latestUserMessageId(stored)) return false;
  // A sign-in that ran out has ended it without a word, and that the user had stopped it may not have reached the service.
  const isCutOff = run.lifecycle === "interrupted" || run.lifecycle === "canceled";
  return isCutOff || (run.lifecycle !== "running" && hasOpenCalls(stored));
}

/**
 * Ends a turn that was interrupted on this device when another one has asked something since: the agent would seem to be at
 * work on it for ever.
 */
function endEarlierTurn(chatId: string, messages: readonly ChatMessage[]): readonly ChatMessage[] {
  const run = chatActivityStore.getState().activityByChatId.get(chatId)?.latestRun;
  const start = messages.findIndex(({ id }) => id === run?.userMessageId);
  const end = messages.findIndex((message, index) => index > start && isRealUserMessage(message));
  if (!run || run.lifecycle === "running" || start < 0 || end < 0) return messages;
  const turn = messages.slice(start, end);
  if (!hasOpenCalls(turn)) return messages;
  const { messages: ended } = repairInterruptedChatMessages(turn, chatId, "always", noticeOfLatestRun(chatId));
  return [...messages.slice(0, start), ...(ended as ChatMessage[]), ...messages.slice(end)];
}

/** Undefined for a turn that the user has stopped. */
const noticeOfLatestRun = (chatId: string): string | undefined =>
  chatActivityStore.getState().activityByChatId.get(chatId)?.latestRun?.lifecycle === "interrupted"
    ? INTERRUPTED_REQUEST_TEXT
    : undefined;

const historical = (messages: readonly ChatMessage[]): ChatMessage[] =>
  messages.map((message) => ({ ...message, metadata: { ...message.metadata, isHistorical: true } }));

/** What the service had of a chat may be another device's turn. */
const mayGoOnElsewhere = ({ projectId, chatId, getSnapshot }: AgentChatSession): boolean =>
  persistenceModeOf(projectId, chatId) === "server" && getSnapshot().messages.at(-1)?.metadata?.isHistorical === true;

const isSummary = ({ metadata }: ChatMessage): boolean => metadata?.isCompactionSummary === true;

/** Whether another device's turn has gone on since its message was loaded. */
const hasGrown = (known: ChatMessage, stored: ChatMessage): boolean =>
  known.metadata?.isHistorical === true && known.parts.length < stored.parts.length;

/** Whether what is shown of the chat is to stay. */
function holdsMore(session: AgentChatSession, shown: readonly ChatMessage[], loaded: readonly ChatMessage[]): boolean {
  if (keepsOptimisticBootstrap(loaded, shown)) return true;
  if (shown.some(isSummary) && !loaded.some(isSummary)) return true;
  const last = withoutEphemeralErrors(shown).at(-1);
  // The end of a turn may have been shown before it was stored.
  if (last && session.runId !== null && !loaded.some(({ id }) => id === last.id)) return true;
  const isSame = loaded.length === shown.length && loaded[0]?.id === shown[0]?.id;
  if (isSame && !shown.some((message, index) => hasGrown(message, loaded[index]!))) return true;
  return hasEphemeralErrorOfSameChat(shown, loaded);
}
