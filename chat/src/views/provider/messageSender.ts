import { getAppView } from "@corvane/page/appState";
import { messageOf, pageLogger } from "@corvane/page/log";
import { postHistoryNotice } from "@corvane/page/project/core";
import { sessionStore } from "@corvane/page/session";
import type { UserSettings } from "@corvane/page/settings";
import { pickDefined } from "@corvane/sound-catalog";
import type { ChatMessage, PointedAt } from "../../session/chatMessage.ts";
import { estimateChatContextUsage, estimateMessagesTokens } from "../../session/contextUsage.ts";
import { isAbortError } from "../../session/errorKinds.ts";
import type { AgentChatSession } from "../../session/turn/agentChatSession.ts";
import type { AskRequest, PreparedRun } from "../../session/turn/agentChatSessionConfig.ts";
import { readModelRequest } from "../../state/chatModelRequest.ts";
import type { ChatSessionRegistry } from "../../state/chatSessionRegistry.ts";
import { chatStore } from "../../state/chatSlice.ts";
import { buildAgentClientContext } from "./agentClientContext.ts";
import { canSendWhileMessagesLoad, withoutOptimisticMessage } from "./bootstrapMessage.ts";
import { persistenceModeOf } from "./chatLookup.ts";
import { appendToComposerDraft } from "./followUpAttachments.ts";
import type { HistoricalEdit } from "./historicalMessageEdit.ts";
import { EMPTY_MESSAGE_ATTACHMENTS, type OutgoingAttachments } from "./messageAttachments.ts";
import { readPointedAt } from "./readPointedAt.ts";
import type { StoredTranscripts } from "./storedTranscripts.ts";

export interface SendOptions {
  readonly attachments?: OutgoingAttachments;
  /** Of a message that was written earlier. */
  readonly pointedAt?: readonly PointedAt[];
  readonly messageId?: string;
  /** The edit of an earlier message, which the store has carried out already. */
  readonly preparedHistoricalMessage?: HistoricalEdit & { readonly preparedRun: PreparedRun };
  /** The chat whose follow-up is sent. */
  readonly drainQueuedFollowUp?: { readonly chatId: string; readonly projectId: string };
}

/** Without a text, what stands in the composer. True when it was sent or queued. */
export type SendMessage = (text?: unknown, options?: SendOptions) => Promise<boolean>;

export interface ChatDesk {
  readonly registry: ChatSessionRegistry;
  readonly transcripts: StoredTranscripts;
  settings(): UserSettings;
  /** Reaches the session of the open chat, which may have been made a moment ago. */
  ask(request: AskRequest): Promise<void>;
}

export interface FollowUpQueue {
  /** For a message that was written while the agent works. */
  queue(message: OutgoingMessage): void;
  start(chatId: string): Promise<void>;
}

/** What the user sends, and where it came from. */
export interface OutgoingMessage {
  readonly chatId: string;
  readonly projectId: string;
  readonly prompt: string;
  readonly attachments: OutgoingAttachments;
  readonly pointedAt: readonly PointedAt[];
  /** The revision of the draft that the prompt was; null when it was no draft. */
  readonly draftRevision: number | null;
}

type SendKind = "direct" | "edit" | "followUp";

const kindOf = ({ drainQueuedFollowUp, preparedHistoricalMessage }: SendOptions): SendKind =>
  drainQueuedFollowUp ? "followUp" : preparedHistoricalMessage ? "edit" : "direct";

const PROJECT_LEFT = {
  edit: "The edited message project is no longer active",
  followUp: "Queued follow-up project is no longer active",
};
const CONTEXT_FULL = {
  edit: "The edited message exceeds the model context window",
  followUp: "Queued follow-up exceeds the model context window",
};

const openChatId = () => chatStore.getState().currentChatId;
const openProjectId = () => sessionStore.getState().projectId;

export const isChatBusy = (registry: ChatSessionRegistry, chatId: string): boolean =>
  registry.isChatGenerating(chatId) || registry.getSession(chatId)?.isBusy() === true;

/** The message that the user sends: the given text, or what stands in the composer. Null when there is nothing to send. */
export function readOutgoingMessage(
  text: unknown,
  { chatId, projectId }: Pick<OutgoingMessage, "chatId" | "projectId">,
  { attachments = EMPTY_MESSAGE_ATTACHMENTS, pointedAt }: Pick<SendOptions, "attachments" | "pointedAt"> = {},
): OutgoingMessage | null {
  const { composerDraftsByChatId, composerDraftRevisionsByChatId } = chatStore.getState();
  const isDraft = typeof text !== "string";
  const prompt = isDraft ? (composerDraftsByChatId.get(chatId) ?? "") : text;
  if (!prompt.trim() && attachments.parts.length === 0) return null;
  const draftRevision = isDraft ? (composerDraftRevisionsByChatId.get(chatId) ?? 0) : null;
  return { chatId, projectId, prompt, attachments, pointedAt: pointedAt ?? [readPointedAt(prompt)], draftRevision };
}

/** The message leaves the composer, but not what was written there since. */
export function takeFromComposer(message: OutgoingMessage): void {
  message.attachments.commit();
  takeDraft(message);
}

const takeDraft = ({ chatId, draftRevision }: OutgoingMessage): boolean =>
  draftRevision !== null && chatStore.getState().clearComposerDraftIfRevision(chatId, draftRevision);

/** Sends what the user writes, what has waited for its turn, and an earlier message that was edited. */
export function createMessageSender(desk: ChatDesk, followUps: () => FollowUpQueue): SendMessage {
  const { registry, transcripts } = desk;
  const inFlight = new Set<string>();

  return async function sendChatMessage(text, options = {}) {
    const { preparedHistoricalMessage: edit, drainQueuedFollowUp: followUp } = options;
    const kind = kindOf(options);
    const chatId = followUp?.chatId ?? edit?.targetChatId ?? openChatId();
    const projectId = followUp?.projectId ?? edit?.targetProjectId ?? openProjectId();
    if (!chatId || !projectId) {
      if (followUp) throw new Error("Queued follow-up is missing a chat");
      if (kind === "direct" && text === undefined && projectId) return sendToComingChat(projectId);
      pageLogger.warn("[ChatProvider] No active chat selected; ignoring send request");
      return false;
    }
    /** False when the user has gone elsewhere with a message that they could send again from there. */
    const isStillOpen = () => {
      if (kind === "direct") return openProjectId() === projectId && openChatId() === chatId;
      if (openProjectId() !== projectId) throw new Error(PROJECT_LEFT[kind]);
      return true;
    };
    isStillOpen();
    const earlier = pickDefined({ pointedAt: edit?.pointedAt });
    const message = readOutgoingMessage(text, { chatId, projectId }, { ...earlier, ...options });
    if (!message) return false;
    const messageId = edit?.preparedRun.userMessageId ?? options.messageId ?? crypto.randomUUID();
    const { beginSending, endSending } = chatStore.getState();
    beginSending(messageId, { projectId, chatId, text: message.prompt, attachments: message.attachments.data });
    // At once: whoever goes on typing writes the next message, and not this one anew.
    const hasTakenDraft = takeDraft(message);
    let isGone = false;
    try {
      isGone = await deliver(message, messageId, options, isStillOpen);
      return isGone;
    } finally {
      if (hasTakenDraft && !isGone) giveDraftBack(message, isShown(chatId, messageId));
      // Only the service keeps its own chats, and it may get the message later: what it has got ends by itself.
      const isService = persistenceModeOf(projectId, chatId) === "server";
      if (!(isGone && isService && isShown(chatId, messageId))) endSending(messageId);
      // What this one replaces would come back after a restart, if the service never got it.
      if (isGone && edit) endSending(edit.targetUserMessageId);
    }
  };

  function isShown(chatId: string, messageId: string): boolean {
    const messages = registry.getSession(chatId)?.getSnapshot().messages ?? [];
    return messages.some(({ id }) => id === messageId);
  }

  async function deliver(
    message: OutgoingMessage,
    messageId: string,
    options: SendOptions,
    isStillOpen: () => boolean,
  ): Promise<boolean> {
    const { chatId } = message;
    const { preparedHistoricalMessage: edit } = options;
    const kind = kindOf(options);
    const sessionOf = () => edit?.targetSession ?? registry.getSession(chatId);
    if (kind === "direct" && !(await areMessagesThere(sessionOf(), options))) {
      if (message.draftRevision !== null && !transcripts.hasFailed(sessionOf())) {
        followUps().queue(message);
        void followUps().start(chatId);
        return true;
      }
      pageLogger.warn("[ChatProvider] Cannot send while messages are loading");
      return false;
    }
    if (isContextFull(sessionOf(), message.prompt)) {
      if (kind !== "direct") throw new Error(CONTEXT_FULL[kind]);
      sessionOf()?.appendEphemeralError("Error: Model's context window is full. Start a new chat.");
      return false;
    }
    if (!isStillOpen()) return false;
    if (hasToWait(message, kind)) return true;
    if (kind !== "direct") return send(message, messageId, options, sessionOf, isStillOpen);

    if (inFlight.has(chatId)) {
      // Pressed twice, or the next message already.
      if (message.draftRevision === null) return false;
      followUps().queue(message);
      return true;
    }
    inFlight.add(chatId);
    try {
      return await send(message, messageId, options, sessionOf, isStillOpen);
    } finally {
      inFlight.delete(chatId);
      void followUps().start(chatId);
    }
  }

  /** A message that is written while the agent works goes to the queue; one that comes from there stays in it. */
  function hasToWait(message: OutgoingMessage, kind: SendKind): boolean {
    if (kind === "edit" || !isChatBusy(registry, message.chatId)) return false;
    if (kind === "followUp") throw new Error("Agent generation already in progress");
    followUps().queue(message);
    return true;
  }

  /** Without the messages before it, a message would replace them. */
  async function areMessagesThere(session: AgentChatSession | undefined, options: SendOptions): Promise<boolean> {
    if (transcripts.hasFailed(session)) return transcripts.ensureLoaded();
    return canSendWhileMessagesLoad(!transcripts.isComplete(session), session?.getSnapshot().messages ?? [], options);
  }

  async function send(
    message: OutgoingMessage,
    messageId: string,
    options: SendOptions,
    sessionOf: () => AgentChatSession | undefined,
    isStillOpen: () => boolean,
  ): Promise<boolean> {
    const { preparedHistoricalMessage: edit, drainQueuedFollowUp: followUp } = options;
    const { chatId, projectId, prompt, attachments, pointedAt } = message;
    const shownMessages = (): readonly ChatMessage[] => sessionOf()?.getSnapshot().messages ?? [];
    /** The start view reaches only the open chat, and the user may have left this one. */
    const hideUnsent = () => sessionOf()?.setMessages(withoutOptimisticMessage(messageId));
    const modelRequest = readModelRequest(desk.settings());
    const persistenceMode = edit ? "client" : persistenceModeOf(projectId, chatId);
    const clientContext = await buildAgentClientContext({
      view: getAppView(),
      chats: chatStore.getState(),
      settings: desk.settings(),
      projectId,
      chatId,
    });
    isStillOpen();
    if (!(await attachments.bind({ projectId, chatId }))) return false;
    if (!isStillOpen()) {
      if (message.draftRevision === null) appendToComposerDraft(chatId, prompt);
      attachments.restore({ projectId, chatId }, shownMessages());
      hideUnsent();
      return false;
    }

    // One that had waited may have begun meanwhile.
    if (hasToWait(message, kindOf(options))) {
      hideUnsent();
      return true;
    }

    attachments.commit();
    const request: AskRequest = {
      prompt,
      attachments: attachments.parts,
      pointedAt,
      chatId,
      clientContext,
      modelRequest,
      persistenceMode,
      ...(edit ? { preparedRun: edit.preparedRun } : { messageId }),
    };
    try {
      if (edit) await askUntilStarted(edit.targetSession, request);
      else if (followUp) await requireSession(sessionOf()).ask(request);
      else await desk.ask(request);
      return true;
    } catch (error) {
      const isStopped = isAbortError(error) && !edit && !followUp;
      // Nobody else has the text any more.
      if (isStopped && message.draftRevision === null && !isShown(chatId, messageId)) {
        appendToComposerDraft(chatId, prompt);
      }
      attachments.restore({ projectId, chatId }, shownMessages());
      hideUnsent();
      if (isStopped) return false;
      const isOverLimit = error instanceof Error && error.message.includes("Maximum concurrent agent generations");
      if (!edit && !isOverLimit && !isAbortError(error)) {
        postHistoryNotice({ type: "error", message: messageOf(error, "The message couldn’t be sent.") });
      }
      if (edit || followUp || !isOverLimit) throw error;
      const limit = registry.maxConcurrentStreams;
      sessionOf()?.appendEphemeralError(
        `You already have the maximum number of agent generations running (${limit}). Wait for one to finish before starting another.`,
      );
      return false;
    }
  }
}

/** While a project opens its composer is there already, but not yet its chat. */
function sendToComingChat(projectId: string): boolean {
  const { draftBeforeChat, messageBeforeChat } = chatStore.getState();
  // One message waits at a time. Another project's stays until its chat is there, and this one in the composer.
  if (!draftBeforeChat.trim() || (messageBeforeChat && messageBeforeChat.projectId !== projectId)) return false;
  const text = [messageBeforeChat?.text, draftBeforeChat.trim()].filter(Boolean).join("\n\n");
  chatStore.setState({ messageBeforeChat: { projectId, text }, draftBeforeChat: "" });
  return true;
}

/** What the user has written meanwhile stays: the text then goes below it, unless it stands in the conversation. */
function giveDraftBack({ chatId, prompt, draftRevision }: OutgoingMessage, isShown: boolean): void {
  const { restoreComposerDraftIfRevision } = chatStore.getState();
  if (restoreComposerDraftIfRevision(chatId, draftRevision! + 1, prompt) || isShown) return;
  appendToComposerDraft(chatId, prompt);
}

function isContextFull(session: AgentChatSession | undefined, prompt: string): boolean {
  const history = session?.getSnapshot().messages ?? [];
  const usage = estimateChatContextUsage(estimateMessagesTokens(history), history.length, prompt);
  return usage.isFull && !usage.canAutoCompact;
}

function requireSession(session: AgentChatSession | undefined): AgentChatSession {
  if (!session) throw new Error("Queued follow-up chat is unavailable");
  return session;
}

/** The editor closes when the turn has begun, not when it has ended. What fails later is told in the conversation. */
async function askUntilStarted(session: AgentChatSession, request: AskRequest): Promise<void> {
  const wasBusy = session.isBusy();
  const turn = session.ask(request);
  if (wasBusy || !session.isBusy()) return turn;
  turn.catch((error) => pageLogger.warn("[ChatProvider] The turn of an edited message has failed:", error));
}
