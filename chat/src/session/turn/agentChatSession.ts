/*
 * Drives a conversation between a user and an agent: it takes a message, opens a run for it, sends
 * the request, follows the reply as it streams and lets the tools it calls do their work. After
 * each finished reply or tool call it decides whether to send results, pass on what the user
 * added, or end the turn. The helper objects share one core that holds the messages, the settings
 * and the current turn, and they reach each other through closures set up in the constructor.
 * Every turn has a token, and code that resumes after a wait compares it with the current one, so
 * that late work of a stopped turn is dropped.
 */
import { type AgentRun, readLastUserMessage } from "@corvane/agent";
import { chatAttachmentsOfMessage, shouldCompactBeforeSend } from "@corvane/agent-contracts";
import { pageLogger } from "@corvane/page/log";
import { errorMessage, pickDefined } from "@corvane/sound-catalog";
import type { ChatOnFinishCallback } from "ai";
import { AgentToolDispatcher, type ToolDispatchHost } from "../../tools/dispatch/agentToolDispatcher.ts";
import { type ToolCallOrigin, ToolCallSettlementRouter } from "../../tools/dispatch/toolCallSettlementRouter.ts";
import {
  AgentQuestionCoordinator,
  type ContinuationOptions,
  type QuestionCoordinatorHost,
} from "../../tools/questions/agentQuestionCoordinator.ts";
import type { OpenQuestion } from "../../tools/questions/openQuestion.ts";
import { type ChatMessage, type ChatMessagePart, textMessageParts, withoutEphemeralErrors } from "../chatMessage.ts";
import type { ChatSessionSnapshot } from "../chatSessionSnapshot.ts";
import { isAbortError } from "../errorKinds.ts";
import type { ModelRequest } from "../modelRequest.ts";
import { AgentTransportTelemetry } from "../telemetry/agentTransportTelemetry.ts";
import type {
  AgentChatSessionConfig,
  AskRequest,
  ChatRunEvent,
  ChatRunHandle,
  PreparedRun,
} from "./agentChatSessionConfig.ts";
import { AuthRecovery } from "./authRecovery.ts";
import { closeInterruptedReasoning, withoutSupersededReasoning, withoutUnfinishedToolInputs } from "./brokenReply.ts";
import { reloadCompactedMessages, showSideEffect, TitlePoll } from "./chatUpkeep.ts";
import { NetworkResume } from "./networkResume.ts";
import { isStuck } from "./repeatedFailures.ts";
import { handleRequestError } from "./requestFailures.ts";
import { RunLedger } from "./runLedger.ts";
import { SessionCore, STREAM_LIMIT_MESSAGE, type WorkBesideRequests } from "./sessionCore.ts";
import { type SteerHandlers, Steering, type SteerMessage } from "./steering.ts";
import { trailingInformativeCalls, withWordlessStep } from "./toolContinuation.ts";
import { TurnListener } from "./turnListener.ts";
import { createTurnTransport, TurnRequests } from "./turnRequests.ts";

/**
 * Taken from the library's callback type, so the fields read in #followReply follow that library's
 * own definition.
 */
type ReplyFinish = Parameters<ChatOnFinishCallback<ChatMessage>>[0];

const BUSY = "Agent generation already in progress";
/** Each reply costs money, also when something on its way cuts them all. */
const CUT_REPLIES_LIMIT = 5;
const STUCK =
  "It has tried the same thing again and again, and got no further. Ask for it in another way, or for something else";

/** One chat with the agent: its turns, from the user's message to the end of the run, with all that may come between. */
export class AgentChatSession {
  readonly chatId: string;
  readonly projectId: string;
  readonly #core: SessionCore;
  readonly #telemetry: AgentTransportTelemetry;
  readonly #requests: TurnRequests;
  readonly #listener: TurnListener;
  readonly #runs: RunLedger;
  readonly #resume: NetworkResume;
  readonly #auth: AuthRecovery;
  readonly #steering: Steering;
  readonly #titlePoll: TitlePoll;
  readonly #router: ToolCallSettlementRouter;
  readonly #questions: AgentQuestionCoordinator;
  readonly #dispatcher: AgentToolDispatcher<ChatRunHandle>;
  /** From the user's message to the end of its first reply. */
  #isAsking = false;
  /** The reply of a stopped turn isn't shown as busy, but has to end before the next one begins. */
  #stopping: Promise<void> = Promise.resolve();
  /**
   * Ids are only ever added here: a prepared run is spent once it has been offered to ask() or
   * failed, whatever came of it.
   */
  readonly #usedPreparedRuns = new Set<string>();
  /** How many replies in a row have begun and broken off. */
  #cutReplies = 0;
  readonly #unsubscribes: (() => void)[];

  /**
   * The order of construction matters. Helpers passed as plain values, such as #requests and
   * #runs, must be assigned before the helper that receives them, while those built later are
   * reached through arrow functions that read the field when called.
   */
  constructor(config: AgentChatSessionConfig) {
    this.chatId = config.chatId;
    this.projectId = config.projectId;
    // Holds only after the constructor has run: until then #questions and the other four fields
    // are undefined, and reading a property of them would throw.
    const work = (): WorkBesideRequests => ({
      pendingQuestion: this.#questions.pending,
      isAwaitingNetwork: this.#resume.isWaiting,
      isRenewingSignIn: this.#auth.isRenewing,
      isSteering: this.#steering.isActive,
      isListening: this.#listener.isPreparing,
    });
    // The transport is given a function because #requests itself needs this core and so can only
    // be built after it.
    const core = new SessionCore(config, work, {
      transport: createTurnTransport(() => this.#requests),
      // The kit reads on only when this has returned, and a result can only be written while it reads on.
      onToolCall: ({ toolCall }) => void this.#dispatcher.dispatch(toolCall),
      onFinish: (finish) => void this.#endReply(finish),
      onError: (error) => this.#fail(error),
    });
    this.#core = core;
    const { headlessState } = core.chat;
    this.#telemetry = new AgentTransportTelemetry({
      projectId: this.projectId,
      chatId: this.chatId,
      getRunId: () => core.turn.runId,
      getTraceId: () => core.turn.traceId,
      subscribeMessages: headlessState.subscribeMessages,
      getMessages: () => core.messages,
    });
    this.#listener = new TurnListener(core);
    this.#requests = new TurnRequests(core, () => ({
      telemetry: this.#telemetry,
      listener: this.#listener,
      onAuthRefused: () => this.#steering.failDelivery(),
    }));
    // Given to the ledger to call. It drops the side work and then tidies the conversation: tool
    // calls whose input never completed are taken out first, and open reasoning is closed in what
    // remains.
    this.#runs = new RunLedger(core, () => {
      this.#steering.drop();
      this.#listener.forget();
      this.#resume.stop();
      core.messages = closeInterruptedReasoning(withoutUnfinishedToolInputs(core.messages));
    });
    this.#resume = new NetworkResume(core, this.#requests);
    this.#steering = new Steering({
      core,
      requests: this.#requests,
      runs: this.#runs,
      listener: this.#listener,
      // A function, not the object, because #auth is built just below and needs #steering in its
      // turn.
      auth: () => this.#auth,
      isAsking: () => this.#isAsking,
      advance: () => this.#advance(),
    });
    this.#auth = new AuthRecovery(core, {
      requests: this.#requests,
      runs: this.#runs,
      failSteerDelivery: () => this.#steering.failDelivery(),
      resumeNetwork: () => this.#resume.schedule(),
      awaitNetwork: () => this.#resume.enter(),
    });
    this.#titlePoll = new TitlePoll(core);
    this.#router = new ToolCallSettlementRouter(this.#settlementTarget());
    this.#questions = new AgentQuestionCoordinator(this.#questionHost());
    this.#dispatcher = new AgentToolDispatcher(this.#dispatchHost());
    // Subscribed last, since these handlers use #steering and #auth as soon as something changes.
    this.#unsubscribes = [
      headlessState.subscribeMessages(() => {
        // Cleaned before notify(), so that subscribers are told about the list without superseded
        // reasoning. After destroy() the messages are left as they are.
        if (!core.isDestroyed) core.messages = withoutSupersededReasoning(core.messages);
        core.notify();
        this.#steering.inject();
      }),
      headlessState.subscribeStatus(() => core.publish()),
      headlessState.subscribeError(() => {
        core.notify();
        void this.#auth.run();
      }),
    ];
  }

  /**
   * A shallow merge into a new object. Code that reads core.config when it needs it sees the
   * change at once, but a turn that has already taken its model request and persistence mode keeps
   * them. A key passed as undefined overwrites the old value.
   */
  updateConfig = (change: Partial<AgentChatSessionConfig>): void => {
    this.#core.config = { ...this.#core.config, ...change };
  };

  get events(): ChatRunEvent[] {
    return this.#core.events;
  }
  get runId(): string | null {
    return this.#core.turn.runId;
  }
  get traceId(): string | null {
    return this.#core.turn.traceId;
  }
  get requestId(): string | null {
    return this.#core.turn.requestId;
  }

  /**
   * These are arrow properties, so they can be handed over as bare functions without losing their
   * session.
   */
  subscribe = (listener: () => void): (() => void) => this.#core.subscribe(listener);
  getSnapshot = (): ChatSessionSnapshot => this.#core.getSnapshot();
  isGenerating = (): boolean => this.#core.isGenerating();
  /**
   * Wider than isGenerating(): it also covers the time in which ask() is still waiting or
   * preparing, and a sign-in being renewed. #refusalOfAsk relies on this to keep a second turn
   * out.
   */
  isBusy = (): boolean => this.#isAsking || this.#auth.isRenewing || this.isGenerating();

  answerQuestion: AgentQuestionCoordinator["answer"] = (...answer) => this.#questions.answer(...answer);
  skipQuestion: AgentQuestionCoordinator["skip"] = (...question) => this.#questions.skip(...question);
  submitQuestionAnswers = (toolCallId: string): boolean => this.#questions.submit(toolCallId);

  /** Goes on with the run of an earlier page, which had come to a question. */
  reopenQuestion({ runId, userMessageId, assistantMessageId }: AgentRun, question: OpenQuestion): void {
    // The old run id gets a new token in this session, and the question is opened under that
    // token. Nothing is sent from here; the run moves on through the question coordinator once
    // there is an answer.
    const core = this.#core;
    const token = core.turn.begin(runId, this.chatId);
    this.#runs.begin({ runId, userMessageId, token, ...pickDefined({ assistantMessageId }) });
    if (question.userMessageId) this.#runs.addUserMessage(question.userMessageId);
    this.#questions.open(runId, token, question.toolCallId, question.input);
    core.publish();
  }

  requestSteer = (message: SteerMessage, handlers?: SteerHandlers): boolean =>
    this.#steering.request(message, handlers);
  clearPendingSteer = (): void => this.#steering.clearPending();

  setMessages(change: readonly ChatMessage[] | ((messages: readonly ChatMessage[]) => readonly ChatMessage[])): void {
    if (this.#core.isDestroyed) return;
    this.#core.messages = typeof change === "function" ? change(this.#core.messages) : change;
    this.#core.notify();
  }

  /** Never fails: what couldn't be kept is told below the conversation. */
  async saveMessages(): Promise<void> {
    await this.#core.persistMessages(true);
    this.#core.tellIfUnsaved();
  }

  appendEphemeralError = (text: string, errorCode?: string): void => this.#core.addEphemeralError(text, errorCode);

  /**
   * Begins a turn. Ends when its first reply has come in, or when it was stopped. Stopped before the message stands in
   * the conversation, it fails with an "AbortError": the message is still its sender's to keep.
   */
  async ask(request: AskRequest): Promise<void> {
    const core = this.#core;
    // Stands outside the try: a run id that was already used throws here, before the busy flag or
    // the ledger is touched.
    const prepared = request.preparedRun ? this.#usePreparedRun(request.preparedRun) : null;
    const refusal = this.#refusalOfAsk();
    if (refusal) {
      // Without a run of its own there is nothing to end: the turn at work goes on.
      if (prepared) await this.#runs.finish("failed", prepared);
      throw new Error(refusal);
    }
    // Set with no await since the refusal check, so two calls in a row can't both get through.
    this.#isAsking = true;
    // This is still the token of the previous turn; it serves only to notice a change during the
    // wait that follows.
    const { token } = core.turn;
    try {
      // The stopped reply must have ended first, or its last pieces could run into the new turn.
      // Reconciling earlier runs is waited for at the same time.
      await Promise.all([this.#stopping, core.config.ensureRunsReconciled?.()]);
      if (core.turn.token !== token) throw stoppedBeforeItBegan();
      await this.#startTurn(request, prepared);
    } catch (error) {
      // Covers a prepared run that failed before #startTurn took it over. Without one this passes
      // null, since #startTurn closes the run it made itself.
      await this.#runs.finish("failed", prepared);
      // No notice is added for a deliberate stop, nor when the last message is already an error
      // notice, so one failure isn't told twice.
      if (prepared && !isAbortError(error) && !core.messages.at(-1)?.metadata?.isEphemeralError) {
        core.addEphemeralError("Unable to start the edited message. Please try again.");
      }
      throw error;
    } finally {
      this.#isAsking = false;
    }
  }

  /** Ends the turn: nothing that it had begun goes on, and what comes late changes nothing. */
  stop = (): void => {
    const core = this.#core;
    this.#resume.stop();
    this.#telemetry.abortAttempt("user_stop");
    this.#steering.abandonDelivery();
    this.#questions.clear();
    this.#steering.drop();
    this.#listener.forget();
    // The run has to be read and cancelled before core.turn.stop() below ends the turn it belongs
    // to.
    this.#runs.cancel(core.turn.run);
    // Pending tool calls are locked with the ids of the turn that started them, so this too comes
    // before core.turn.stop(). The turn isn't marked as stopped yet, hence forceCancel is set by
    // hand over the value from #origin().
    this.#router.lockPendingToolCallOriginsForCancel({ ...this.#origin(), forceCancel: true });
    core.turn.stop();
    core.releaseStream();
    // Not awaited, so the user sees the stop at once. ask() waits for this promise before it
    // begins the next turn.
    this.#stopping = core.chat.stop();
    core.publish();
  };

  cancel(): void {
    this.#core.appendEvent("aborted");
    this.stop();
  }

  destroy(): void {
    const core = this.#core;
    if (core.isDestroyed) return;
    // Comes before cancel(), because stop() reports "user_stop" for the attempt and the reason
    // here is a different one.
    this.#telemetry.abortAttempt("dispose");
    this.cancel();
    core.destroy();
    this.#titlePoll.stop();
    // Unsubscribed only after cancel(), so the changes that the stop makes still reach the
    // handlers. The owner is then told directly that nothing is generating.
    for (const unsubscribe of this.#unsubscribes) unsubscribe();
    core.config.onGeneratingChange(this.chatId, false);
    this.#telemetry.dispose();
  }

  async failPreparedHistoricalEdit(preparedRun: PreparedRun, message: string): Promise<void> {
    // Marked as used without ever having been started, so a later ask() with the same run is
    // refused.
    this.#usedPreparedRuns.add(preparedRun.runId);
    await this.#runs.finish("failed", { ...preparedRun, token: this.#core.turn.token + 1 });
    this.#core.addEphemeralError(message);
  }

  /** Brings the result of a change that did land into the conversation, if this is the one that asked for it. */
  async reconcileToolOutputForRun(
    call: { readonly toolCallId: string; readonly toolName: string },
    output: unknown,
    runId: string,
  ): Promise<boolean> {
    // The router is asked first: if no message here holds this call, the result is false and
    // nothing is settled.
    return this.#router.hasToolCallTarget(call.toolCallId) && this.#dispatcher.settleToolOutput(call, output, runId);
  }

  #usePreparedRun(run: PreparedRun): ChatRunHandle {
    if (this.#usedPreparedRuns.has(run.runId)) throw new Error("Prepared agent run identity has already been used");
    this.#usedPreparedRuns.add(run.runId);
    // A provisional token, the one the next turn is expected to get: with the current token at 4
    // it is 5. #startTurn overwrites it with the real one.
    return { ...run, token: this.#core.turn.token + 1 };
  }

  #refusalOfAsk(): string | null {
    const core = this.#core;
    if (core.isDestroyed) return "Agent chat session is unavailable";
    // Without canStartAsk in the settings a turn may start. A veto from it gives the same text as
    // a session that is busy.
    const mayStart = core.config.canStartAsk?.() ?? true;
    return !mayStart || this.isBusy() ? BUSY : null;
  }

  async #startTurn(request: AskRequest, prepared: ChatRunHandle | null): Promise<void> {
    const core = this.#core;
    const { prompt, attachments = [], chatId = this.chatId, clientContext, pointedAt } = request;
    const { modelRequest = core.config.getModelRequest() } = request;
    const persistenceMode = request.persistenceMode ?? core.config.persistenceMode ?? "server";
    // The slot is reserved before anything of the conversation changes, so a refusal leaves it
    // untouched. It is reserved under the next token, say 5 after 4, and released under the one
    // that begin() returns, so the two must agree.
    if (!core.reserveStream(core.turn.token + 1)) throw new Error("Maximum concurrent agent generations reached");

    const runId = prepared?.runId ?? crypto.randomUUID();
    const token = core.turn.begin(runId, chatId);
    // What is left of the previous turn goes now: undelivered additions, prepared listening, the
    // count of cut replies and old error notices.
    this.#steering.drop();
    this.#listener.forget();
    this.#cutReplies = 0;
    core.keepFailureWithAnswer();
    core.dropEphemeralErrors();
    core.turn.clientContext = clientContext;
    // An id given by the caller may belong to a message that is already there, which is then
    // rewritten. Otherwise a new id makes it a new message.
    const userMessageId = prepared?.userMessageId ?? request.messageId ?? crypto.randomUUID();
    const run: ChatRunHandle = prepared ?? { runId, token, userMessageId };
    // Written into the handle itself. For a prepared run this is the same object that ask() holds,
    // so its error path sees the real token too.
    run.token = token;
    try {
      // A prepared run isn't recorded again; only a run whose id was made here is created.
      if (!prepared) await this.#createRun(run, chatId);
      // Stopped while the run was being created. The ledger hasn't begun this run yet, so it is
      // cancelled here through its handle, and the message never enters the conversation.
      if (!core.turn.isCurrent(token)) {
        this.#runs.cancel(run);
        throw stoppedBeforeItBegan();
      }
      this.#runs.begin(run);
      core.authError = null;
      const parts = textMessageParts(prompt, attachments);
      const metadata = pointedAt && { metadata: { pointedAt } };
      // From here on the message stands in the conversation, so a stop during the preparation
      // below makes ask() return quietly and no longer reject with an "AbortError".
      core.messages = withUserMessage(core.messages, { id: userMessageId, role: "user", parts, ...metadata });
      core.appendEvent("turn_started", { prompt });
      // A stop ends this wait at once. The preparations aren't cancelled by losing the race, they
      // just have no more say; the check below then ends the turn before anything is sent.
      await Promise.race([
        Promise.all([
          this.#requests.refreshSessionIfExpiring(),
          this.#listener.prepare(token, chatId, attachments, modelRequest.resolvedModel),
          // What the agent does from now on stands; so must the message that asked for it.
          core.persistMessages(),
        ]),
        core.turn.untilStopped(token),
      ]);
      if (!core.turn.isCurrent(token)) return;
      core.compaction.beginTurn(shouldCompactBeforeSend(core.messages, "", modelRequest.resolvedModel ?? ""));
      // Not awaited, so it can't delay the request; a failure is logged inside.
      void this.#recordUserMessage(chatId, userMessageId, parts);
      await this.#requests.send({ chatId, clientContext, modelRequest, persistenceMode });
      if (core.turn.isCurrent(token) && persistenceMode === "server") this.#titlePoll.start(chatId);
    } catch (error) {
      await this.#runs.finish("failed", run);
      throw error;
    } finally {
      // The slot stays taken while this turn is still at work, for instance on tools after the
      // first reply, and is given back if the turn is over or nothing is generating.
      if (!core.turn.isCurrent(token) || !core.isGenerating()) core.releaseStream(token);
      core.publish();
    }
  }

  async #createRun({ runId, userMessageId, token }: ChatRunHandle, chatId: string): Promise<void> {
    const { projectId, port, config } = this.#core;
    try {
      // Read inside the try, so that a failure here also abandons the turn that has just begun.
      const startingWorkingGeneration = port.getWorkingGeneration();
      await config.runRecorder?.createRun({ runId, projectId, chatId, userMessageId, startingWorkingGeneration });
    } catch (error) {
      this.#core.turn.abandon(token);
      throw error;
    }
  }

  async #recordUserMessage(chatId: string, messageId: string, parts: readonly ChatMessagePart[]): Promise<void> {
    const { projectId, config } = this.#core;
    // Passed as a list of one to get the short text of this very message. Without such a text
    // there is nothing to record.
    const said = readLastUserMessage([{ id: messageId, role: "user", parts }]);
    if (!said?.snippet) return;
    try {
      const { id, snippet } = said;
      await config.onRecordUserMessage?.({ projectId, chatId, messageId: id, snippet, at: Date.now() });
    } catch (error) {
      pageLogger.warn("[AgentChatSession] Failed to record user message:", error);
    }
  }

  async #endReply(finish: ReplyFinish): Promise<void> {
    const core = this.#core;
    this.#telemetry.handleFinish(this.#requests.attempt);
    // The run is looked up from the reply, not taken from the current turn, because a reply may
    // end after its turn was stopped. Its own token then goes with it.
    const run = this.#runs.runForReply(finish.message, finish.messages);
    const token = run?.token ?? core.turn.token;
    try {
      await this.#followReply(finish, run, token);
    } catch (error) {
      pageLogger.warn("[AgentChatSession] onFinish refresh error:", error);
    }
    // Outside the try on purpose of order: questions are settled even if following up the reply
    // has failed, with the failure already logged.
    await this.#questions.resolveOriginFinish(finish, token);
  }

  async #followReply(finish: ReplyFinish, run: ChatRunHandle | null, token: number): Promise<void> {
    const core = this.#core;
    const { message, messages, isAbort, isError, finishReason } = finish;
    // Without its closing piece a reply was cut on its way, even if the connection ended in peace.
    const isCut = finish.isDisconnect || (!isAbort && !isError && finishReason === undefined);
    // An aborted or failed reply is neither cut nor whole, so it takes neither branch below. For
    // example, no disconnect, abort or error but also no finishReason counts as cut.
    const isWhole = !isAbort && !isCut && !isError;
    // Only a reply of the current run is fetched again; one from an earlier run must not bring
    // back a stream for it.
    if (isCut && run === core.turn.run) await this.#resumeCutReply(run);
    else if (isWhole) {
      this.#cutReplies = 0;
      core.messages = withWordlessStep(core.messages, message);
    }
    // Decided now: once nothing is at work, the user may begin the next turn.
    const endsTurn = isWhole && core.isStepDone && !core.isAutoContinueDue();
    core.appendEvent("turn_finished", undefined, run?.runId);
    if (isWhole) this.#steering.confirmDelivery();
    // Linked only if the reply really stands in the conversation as an assistant message,
    // otherwise the run would point to an id that isn't there.
    if (run && messages.some(({ id, role }) => id === message.id && role === "assistant")) {
      await this.#linkAssistantMessage(run, message.id);
    }
    if (!core.storesMessages) this.#refreshChats();
    if (!core.isRequestRunning) core.compaction.endReply();
    await core.persistMessages();
    // Uses the decision made before the awaits above. If the turn wasn't over then, #advance looks
    // at the state afresh.
    if (endsTurn) await this.#endTurn(run, token);
    else this.#advance();
    this.#router.pruneSettledOrigins();
    core.publish();
  }

  async #resumeCutReply(run: ChatRunHandle | null): Promise<void> {
    // Only a reply that had begun counts. With the limit at 5, the first four cuts in a row lead
    // to another attempt; the fifth makes 5 < 5 false and the run fails. Any whole reply and any
    // new turn set the count back to 0.
    if (this.#requests.isAnswered) this.#cutReplies += 1;
    if (this.#cutReplies < CUT_REPLIES_LIMIT) return this.#resume.enter();
    this.#steering.failDelivery();
    this.#core.addEphemeralError("The response stream was interrupted. Please retry.", "CHAT_STREAM_ERROR", true);
    await this.#runs.finish("failed", run);
  }

  #refreshChats(): void {
    const { config, isDestroyed } = this.#core;
    if (!this.projectId || isDestroyed) return;
    // Promise.try also turns an error thrown directly by loadChats into a rejection, so both kinds
    // end in the log and not in the reply's handling.
    void Promise.try(() => config.loadChats(this.projectId)).catch((error) =>
      pageLogger.warn("[AgentChatSession] Failed to refresh chats after finish:", error),
    );
    this.#titlePoll.start(this.chatId);
  }

  async #linkAssistantMessage(run: ChatRunHandle, messageId: string): Promise<void> {
    try {
      await this.#runs.linkAssistantMessage(run, messageId);
    } catch (error) {
      pageLogger.warn("[AgentChatSession] A run was not linked to its reply:", error);
    }
  }

  /** Sends the tools' results, or what the user has added. When neither is due any more, the turn has ended. */
  #advance(): void {
    const core = this.#core;
    // Called after replies and after each finished tool call, so it often comes too early; it does
    // nothing until the whole step is done.
    if (!core.isStepDone) return;
    if (core.isAutoContinueDue()) {
      // What the user has added goes before a plain continuation. The check for repeated failures
      // comes next, so that a stuck agent doesn't pay for one more request.
      if (this.#steering.isActive) this.#steering.inject();
      else if (isStuck(withoutEphemeralErrors(core.messages))) void this.#giveUp();
      else void this.#continue();
    } else if (withoutEphemeralErrors(core.messages).at(-1)?.role === "assistant") {
      // Reached only if the last real message is the agent's. If it is the user's, an answer is
      // still owed and the turn stays open. Notices are left out of this, or one below the reply
      // would hide it.
      void this.#endTurn(core.turn.run, core.turn.token);
    }
  }

  /** The service's copy lacks the results that it was never sent: a conversation that ends with such stays as it is. */
  async #endTurn(run: ChatRunHandle | null, token: number): Promise<void> {
    const core = this.#core;
    const isSent = trailingInformativeCalls(withoutEphemeralErrors(core.messages)).length === 0;
    // Reloading replaces local messages with the service's, so it needs a compaction, storage by
    // the service, and no trailing results that haven't been sent. It happens before the run is
    // closed as completed.
    if (core.compaction.needsReload && !core.storesMessages && isSent)
      await reloadCompactedMessages(core, this.chatId, token);
    await this.#runs.finish("completed", run);
    core.tellIfUnsaved();
  }

  async #giveUp(): Promise<void> {
    const core = this.#core;
    core.addEphemeralError(STUCK, "AGENT_STUCK", true);
    await Promise.all([this.#runs.finish("failed", core.turn.run), core.persistMessages()]);
  }

  async #continue(): Promise<void> {
    try {
      // Callers don't await this method, so an error must be caught here or it would become an
      // unhandled rejection.
      await this.#requests.send();
    } catch (error) {
      pageLogger.error("[AgentChatSession] held auto-continue resume failed", { message: errorMessage(error) });
    }
  }

  #fail(error: unknown): void {
    this.#telemetry.handleError(error, this.#requests.attempt);
    void handleRequestError(error, {
      core: this.#core,
      requests: this.#requests,
      runs: this.#runs,
      steering: this.#steering,
      resume: this.#resume,
    });
  }

  #origin(): ToolCallOrigin {
    const { runId, traceId, requestId, token, chatId, isStopped } = this.#core.turn;
    // A snapshot of the moment: ids read before a stop and after it can differ, so callers ask for
    // it when they need it and don't keep it.
    return { runId, traceId, requestId, token, chatId, forceCancel: isStopped };
  }

  /** Notices for the user may stand below the reply that is being written: the router doesn't see them. */
  #settlementTarget(): ConstructorParameters<typeof ToolCallSettlementRouter>[0] {
    const core = this.#core;
    return {
      getMessages: () => withoutEphemeralErrors(core.messages),
      async addToolOutput(result) {
        // Awaited before saving, so that the saved conversation includes the result.
        await core.chat.addToolOutput(result as Parameters<typeof core.chat.addToolOutput>[0]);
        await core.persistMessages();
      },
      replaceMessage(_, message) {
        // Replaces by id and keeps the order; if no message has that id, the content stays the
        // same.
        core.messages = core.messages.map((each) => (each.id === message.id ? message : each));
        void core.persistMessages();
      },
    };
  }

  #dispatchHost(): ToolDispatchHost<ChatRunHandle> {
    const core = this.#core;
    // Inside the getters below, "this" is the host object and not the session, so the session's
    // parts are captured here first.
    const origin = () => this.#origin();
    const { projectId } = this;
    return {
      projectId,
      settlementRouter: this.#router,
      questions: this.#questions,
      // Getters, because the host lives as long as the session while the turn, the messages and
      // the settings change; a plain value would stay as it was at construction.
      get currentOrigin() {
        return origin();
      },
      get isRunCancelled() {
        return core.turn.isStopped;
      },
      get messages() {
        return core.messages;
      },
      get runRecorder() {
        return core.config.runRecorder;
      },
      // Both must match: a call from an earlier turn fails on the token, one for another chat on
      // the chat id.
      isInvocationCurrent: (token, chatId) => core.turn.isCurrent(token) && chatId === core.turn.chatId,
      runForToken: this.#runs.runForToken,
      linkAssistantMessage: (run, messageId) => this.#runs.linkAssistantMessage(run, messageId),
      executionContext: (call) => ({
        ...call,
        projectId,
        port: core.port,
        mutationQueue: core.config.mutationQueue,
        clientContext: core.turn.clientContext,
        ...pickDefined({ replaceTaskList: core.config.replaceTaskList }),
        onSideEffect: (effect) => showSideEffect(core, effect),
        // Looks only at what the user attached and searches from the end, so if an id occurs twice
        // the later attachment wins. An unknown id gives null.
        chatAttachment: (attachmentId) =>
          core.messages
            .filter(({ role }) => role === "user")
            .flatMap(chatAttachmentsOfMessage)
            .findLast((attachment) => attachment.attachmentId === attachmentId) ?? null,
      }),
      trackToolCallStarted() {
        core.turn.beginToolCall();
        core.publish();
      },
      trackToolCallFinished: () => {
        // The call has to be counted as ended before #advance, which otherwise would still find
        // the step unfinished. For parallel calls this makes the last one to finish move the turn
        // on.
        core.turn.endToolCall();
        core.publish();
        this.#advance();
      },
      appendEvent: core.appendEvent,
      syncGeneratingState: () => core.syncGeneratingState(),
      notify: core.notify,
    };
  }

  #questionHost(): QuestionCoordinatorHost {
    const core = this.#core;
    const { chatId, projectId } = this;
    return {
      chatId,
      projectId,
      get messages() {
        return core.messages;
      },
      replaceMessages(messages) {
        core.messages = messages;
      },
      isRunCurrent: core.turn.isCurrent,
      // Stricter than isRunCurrent: an answer must also fit this session's own chat and the run
      // that asked.
      isQuestionRunCurrent: (token, runId) =>
        core.turn.isCurrent(token) && core.turn.chatId === chatId && core.turn.runId === runId,
      settleToolOutput: (call, output, runId) => this.#dispatcher.settleToolOutput(call, output, runId),
      appendEvent: core.appendEvent,
      finishStep: async (stepId, output) => core.config.runRecorder?.finishStep(stepId, output, core.workingGeneration),
      get canPersistMessages() {
        return core.config.onPersistMessages !== undefined;
      },
      persistMessages: core.saveMessages,
      continuationOptions: async () =>
        (await core.config.getAskQuestionContinuationOptions?.({ chatId, projectId })) ?? null,
      reserveStream: (token) => core.reserveStream(token),
      releaseStream: (token) => core.releaseStream(token),
      noteStreamLimitReached: () => core.addEphemeralError(STREAM_LIMIT_MESSAGE),
      sendContinuation: (options) => this.#sendAnswers(options),
      get isGenerating() {
        return core.isGenerating();
      },
      syncGeneratingState: () => core.syncGeneratingState(),
      notify: core.notify,
      stop: this.stop,
    };
  }

  #sendAnswers({ clientContext, modelRequest, persistenceMode }: ContinuationOptions): Promise<void> {
    // Kept on the turn, so that tools called after the answer work with the context of the answer
    // and not with that of the first message.
    this.#core.turn.clientContext = clientContext;
    // An undefined model request is left out altogether and not passed on as a key.
    return this.#requests.send({
      persistenceMode,
      ...pickDefined({ modelRequest: modelRequest as ModelRequest | undefined }),
    });
  }
}

/**
 * A function, so each stop gets an error of its own. Its name lets callers tell a stop from a
 * failure, and keeps ask() from adding a notice.
 */
const stoppedBeforeItBegan = () => new DOMException("The message was not sent: the agent was stopped", "AbortError");

/** A message that is there already is written anew, and what followed it goes. */
function withUserMessage(messages: readonly ChatMessage[], message: ChatMessage): ChatMessage[] {
  // With messages a, b, c and a new version of b, the index is 1 and the result is a, b. With an
  // id not found, the message is added after c. The list passed in is not changed.
  const index = messages.findIndex(({ id }) => id === message.id);
  return [...(index === -1 ? messages : messages.slice(0, index)), message];
}
