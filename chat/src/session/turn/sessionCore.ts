import { messageOf, pageLogger } from "@corvane/page/log";
import { errorMessage, isRecord } from "@corvane/sound-catalog";
import type { ChatInit } from "ai";
import { bindProjectToolPort, generationIfOpen } from "../../tools/ports/projectBoundToolPort.ts";
import type { PendingQuestion } from "../../tools/questions/pendingQuestion.ts";
import { type ChatMessage, ephemeralError, messagesToStore, withoutEphemeralErrors } from "../chatMessage.ts";
import { type ChatSessionSnapshot, DEFAULT_CHAT_SESSION_SNAPSHOT } from "../chatSessionSnapshot.ts";
import { HeadlessAgentChat } from "../headlessAgentChat.ts";
import { MutationQueue } from "../mutationQueue.ts";
import type { AgentChatSessionConfig, ChatRunEvent } from "./agentChatSessionConfig.ts";
import { ContextCompaction } from "./contextCompaction.ts";
import { canContinueWithToolResults } from "./toolContinuation.ts";
import { TurnState } from "./turnState.ts";

export const RUN_EVENT_LOG_LIMIT = 100;
export const STREAM_LIMIT_MESSAGE =
  "You already have the maximum number of agent generations running. Wait for one to finish before starting another.";

/** The views render anew with each notice, while a reply comes in many small pieces. */
const NOTIFY_DELAY_MS = 50;
const SAVE_AGAIN_MS = 5000;

/** What can go on beside the chat's requests: each by itself or several at once, as the pieces at work on it say. */
export interface WorkBesideRequests {
  readonly pendingQuestion: PendingQuestion | null;
  readonly isAwaitingNetwork: boolean;
  readonly isRenewingSignIn: boolean;
  /** What the user has added waits or is being sent. */
  readonly isSteering: boolean;
  /** The attached sounds are being prepared for the model. */
  readonly isListening: boolean;
}

/** What the pieces of a chat's session share: the conversation, the present turn, and who hears of changes. */
export class SessionCore {
  config: AgentChatSessionConfig;
  readonly chatId: string;
  readonly projectId: string;
  readonly chat: HeadlessAgentChat;
  readonly compaction = new ContextCompaction();
  readonly turn: TurnState;
  authError: string | null = null;

  readonly #work: () => WorkBesideRequests;
  readonly #listeners = new Set<() => void>();
  readonly #saves = new MutationQueue();
  #isDestroyed = false;
  #saveError: unknown = null;
  /** What the user was told of it. */
  #saveNotice: string | null = null;
  #saveTimer: ReturnType<typeof setTimeout> | undefined;
  #events: readonly ChatRunEvent[] = [];
  #snapshot: ChatSessionSnapshot | null = null;
  #notifyTimer: ReturnType<typeof setTimeout> | undefined;
  #wasGenerating = false;
  #wasProviderActive = false;
  /** The turn that a provider stream is held for. */
  #reservation: number | null = null;

  constructor(
    config: AgentChatSessionConfig,
    work: () => WorkBesideRequests,
    kit: Pick<ChatInit<ChatMessage>, "transport" | "onToolCall" | "onFinish" | "onError">,
  ) {
    this.config = config;
    this.chatId = config.chatId;
    this.projectId = config.projectId;
    this.turn = new TurnState(config.chatId);
    this.#work = work;
    this.chat = new HeadlessAgentChat({
      id: `chat-${config.chatId}`,
      messages: [...(config.initialMessages ?? [])],
      ...kit,
    });
  }

  get messages(): readonly ChatMessage[] {
    return this.chat.messages;
  }
  set messages(messages: readonly ChatMessage[]) {
    if (messages !== this.chat.messages) this.chat.headlessState.messages = messages;
  }

  get port() {
    return bindProjectToolPort(this.config.statePort, this.projectId);
  }
  /** Undefined when the project isn't open any more. */
  get workingGeneration() {
    return generationIfOpen(this.port);
  }
  get storesMessages(): boolean {
    return this.config.persistenceMode === "client";
  }
  get isRequestRunning(): boolean {
    return this.chat.status === "submitted" || this.chat.status === "streaming";
  }
  get work(): WorkBesideRequests {
    return this.#work();
  }

  get isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  /** Whether a reply has come in whole, and none of its tools is at work or waits for the user. */
  get isStepDone(): boolean {
    return (
      this.turn.isLive &&
      !this.turn.isRefused &&
      !this.work.isAwaitingNetwork &&
      !this.work.pendingQuestion &&
      this.turn.runningToolCalls === 0 &&
      this.chat.status === "ready"
    );
  }

  /** Notices for the user may stand below the reply. */
  isAutoContinueDue = (): boolean =>
    this.isStepDone && canContinueWithToolResults(withoutEphemeralErrors(this.messages));

  reserveStream(token: number): boolean {
    if (this.#reservation === token) return true;
    const { reserveStream, canStartStream } = this.config;
    if (!reserveStream) return canStartStream();
    if (!reserveStream()) return false;
    this.#reservation = token;
    return true;
  }

  /** Whatever turn it was taken for, unless one is given. */
  releaseStream(token: number | null = this.#reservation): void {
    if (this.#reservation === null || this.#reservation !== token) return;
    this.#reservation = null;
    this.config.releaseStream?.();
  }

  isGenerating(): boolean {
    const { isAssistantBusy, isStreaming } = this.getSnapshot();
    return isAssistantBusy || isStreaming;
  }

  syncGeneratingState(): void {
    this.#snapshot = null;
    const isGenerating = this.isGenerating();
    if (isGenerating !== this.#wasGenerating) {
      this.#wasGenerating = isGenerating;
      this.config.onGeneratingChange(this.chatId, isGenerating);
    }
    const isProviderActive = this.isRequestRunning || (!this.work.isSteering && this.isAutoContinueDue());
    if (isProviderActive === this.#wasProviderActive) return;
    this.#wasProviderActive = isProviderActive;
    this.config.onProviderStreamChange(this.chatId, isProviderActive);
    if (isProviderActive) this.releaseStream();
  }

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  notify = (): void => {
    this.#snapshot = null;
    if (this.isDestroyed || this.#notifyTimer !== undefined) return;
    this.#notifyTimer = setTimeout(() => {
      this.#notifyTimer = undefined;
      for (const listener of [...this.#listeners]) listener();
    }, NOTIFY_DELAY_MS);
  };

  publish(): void {
    this.syncGeneratingState();
    this.notify();
  }

  /** To be called once its turn is stopped: the session begins no other. */
  destroy(): void {
    this.#isDestroyed = true;
    this.#listeners.clear();
    clearTimeout(this.#notifyTimer);
    clearTimeout(this.#saveTimer);
  }

  /** The same record until something has changed. */
  getSnapshot(): ChatSessionSnapshot {
    if (this.isDestroyed) return DEFAULT_CHAT_SESSION_SNAPSHOT;
    this.#snapshot ??= this.#takeSnapshot();
    return this.#snapshot;
  }

  #takeSnapshot(): ChatSessionSnapshot {
    const { status, error = null } = this.chat;
    const { pendingQuestion, isAwaitingNetwork, isRenewingSignIn, isSteering, isListening } = this.work;
    const unlessCancelled = (flag: boolean) => !this.turn.isStopped && flag;
    return {
      messages: this.messages,
      isStreaming: unlessCancelled(status === "streaming"),
      isAssistantBusy: unlessCancelled(
        this.isRequestRunning ||
          isAwaitingNetwork ||
          isRenewingSignIn ||
          this.turn.runningToolCalls > 0 ||
          pendingQuestion !== null ||
          isSteering ||
          isListening ||
          this.isAutoContinueDue(),
      ),
      isCompactingContext: unlessCancelled(status === "submitted" && this.compaction.isUnderWay),
      isAwaitingNetworkResume: unlessCancelled(isAwaitingNetwork),
      error,
      authError: this.authError,
      pendingQuestion,
    };
  }

  get events(): ChatRunEvent[] {
    return [...this.#events];
  }

  appendEvent = (type: ChatRunEvent["type"], payload?: unknown, runId: string | null = this.turn.runId): void => {
    const { toolName, toolCallId }: { toolName?: unknown; toolCallId?: unknown } = isRecord(payload) ? payload : {};
    const event: ChatRunEvent = {
      runId: runId ?? "unknown",
      chatId: this.chatId,
      projectId: this.projectId,
      type,
      at: new Date().toISOString(),
      ...(typeof toolName === "string" && { toolName }),
      ...(typeof toolCallId === "string" && { toolCallId }),
      ...(payload !== undefined && { payload }),
    };
    this.#events = [...this.#events, event].slice(-RUN_EVENT_LOG_LIMIT);
  };

  /** Tells the user what went wrong, below the conversation. The next request takes it away. */
  addEphemeralError(text: string, errorCode?: string, endsTurn = false): void {
    const said = text.trim();
    const last = this.messages.at(-1);
    const isSaid =
      last?.metadata?.isEphemeralError === true && last.parts.find((part) => part.type === "text")?.text === said;
    if (!said || isSaid) return;
    this.messages = [...this.messages, ephemeralError(said, { errorCode, endsTurn })];
    this.notify();
  }

  /** For the next turn: below the user's new message, an answer that broke off would look finished. */
  keepFailureWithAnswer(): void {
    if (this.messages.some(({ metadata }) => metadata?.endsTurn)) this.messages = messagesToStore(this.messages);
  }

  dropEphemeralErrors(): void {
    const kept = withoutEphemeralErrors(this.messages);
    if (kept.length !== this.messages.length) this.messages = kept;
  }

  /** One save after the other: each replaces the whole conversation. */
  saveMessages = (): Promise<void> =>
    this.#saves.run("messages", () => this.config.onPersistMessages?.(this.chatId, this.messages));

  /**
   * For the service's own chats each request is a save. It doesn't know why the page calls a turn failed, and what was
   * saved besides has to reach it before the next request.
   */
  async persistMessages(
    isSaveDue = this.storesMessages || this.messages.some(({ metadata }) => metadata?.endsTurn),
  ): Promise<void> {
    clearTimeout(this.#saveTimer);
    try {
      await (isSaveDue ? this.saveMessages() : this.#saves.drain("messages"));
      this.#saveError = null;
      this.#dropSaveNotice();
    } catch (error) {
      this.#saveError = error;
      // Once there is room on the disk again, nobody may write in the chat any more.
      clearTimeout(this.#saveTimer);
      if (this.storesMessages && !this.isDestroyed) {
        this.#saveTimer = setTimeout(() => void this.persistMessages(), SAVE_AGAIN_MS);
      }
      const message = errorMessage(error);
      pageLogger.error("[AgentChatSession] failed to persist messages", { message });
    }
  }

  /** What only this device keeps would be gone the next time. For when the agent rests, as it writes to the last message. */
  tellIfUnsaved(): void {
    if (!this.#saveError || !this.storesMessages || this.isRequestRunning) return;
    this.#saveNotice = messageOf(this.#saveError, "This conversation couldn’t be saved.").trim();
    this.addEphemeralError(this.#saveNotice);
  }

  #dropSaveNotice(): void {
    const notice = this.#saveNotice;
    if (notice === null) return;
    this.#saveNotice = null;
    const isNotice = ({ metadata, parts }: ChatMessage) =>
      metadata?.isEphemeralError === true && parts.some((part) => part.type === "text" && part.text === notice);
    const kept = this.messages.filter((message) => !isNotice(message));
    if (kept.length === this.messages.length) return;
    this.messages = kept;
    this.notify();
  }
}
