/*
 * Keeps one agent session per chat id, together with what the sessions share: places for streams,
 * a mutation queue per project and the runs that an earlier page left open. getOrCreateSession
 * builds a session once, renews its callbacks on later requests and starts the reconciliation of
 * its project. Reconciliation brings recorded results into the live or the stored conversation. A
 * run that waits for an answer is set aside until a session asks its question again or a check in
 * the background finds the question gone. Work is ended in a fixed order: suppress follow-ups,
 * cancel, drain the queue, then destroy.
 */
import type { AgentRun, AgentRunStep, HistoricalEditRequest, HistoricalEditResult } from "@corvane/agent";
import { describeApiError } from "@corvane/page/api";
import { pageLogger } from "@corvane/page/log";
import {
  getLocalProjectBridge,
  type LocalProjectBridge,
  type ProjectMutationReceipt,
} from "@corvane/page/project/core";
import { errorMessage } from "@corvane/sound-catalog";
import type { ChatMessage } from "../session/chatMessage.ts";
import type { ModelRequest } from "../session/modelRequest.ts";
import { MutationQueue } from "../session/mutationQueue.ts";
import { defaultRefreshChatList } from "../session/refreshChatList.ts";
import { AgentChatSession } from "../session/turn/agentChatSession.ts";
import type { AgentChatSessionConfig } from "../session/turn/agentChatSessionConfig.ts";
import { defaultProjectToolPort } from "../tools/ports/localProjectToolPort.ts";
import { getOperationConfirmationRegistry } from "../tools/ports/operationConfirmations.ts";
import { bindProjectToolPort } from "../tools/ports/projectBoundToolPort.ts";
import type { ProjectToolPort } from "../tools/ports/projectToolPort.ts";
import { openQuestionOf } from "../tools/questions/openQuestion.ts";
import { AgentRunRecorder } from "../tools/runs/agentRunRecorder.ts";
import { toolAwaitsAnswers, toolResultFromReceipt } from "../tools/toolCalls.ts";
import { chatActivityStore } from "./chatActivitySlice.ts";
import { ChatMutationQueue } from "./chatMutationQueue.ts";
import { chatStore } from "./chatSlice.ts";
import { type ChatStreamSnapshot, ChatStreams } from "./chatStreams.ts";
import { settleStoredToolOutput } from "./settleStoredToolOutput.ts";

/** The requests for sounds and recordings that wait for the user. */
interface MediaRequests {
  /**
   * Leaving a project awaits this without catching, so a rejection here ends the leave before its
   * queue is drained. A rejection of cancelForChat is merely logged.
   */
  cancelForProject(projectId: string, reason: string): Promise<unknown>;
  cancelForChat(chatId: string, reason: string): Promise<unknown>;
  shutdown(reason: string): Promise<unknown>;
}

export interface ChatSessionRegistryDeps
  extends Pick<AgentChatSessionConfig, "apiBaseUrl" | "getAuthToken" | "refreshSession" | "getSessionExpiresAt"> {
  /**
   * Looked up at the moment of the request, so a function replaced through updateDeps counts at
   * once. No function, or no answer from it, becomes an empty request.
   */
  getModelRequest?(): ModelRequest | undefined;
  readonly statePort?: ProjectToolPort;
  /**
   * Read by the constructor alone; the limit of a living registry stays as it is.
   */
  readonly maxConcurrentStreams?: number;
  /** Null in a page without a store of its own. */
  readonly desktopLocalProjectClient?: LocalProjectBridge | null;
  /**
   * Left out, a recorder is made from the local client if there is one. Null means that runs
   * aren't recorded, and then there is nothing to reconcile either.
   */
  readonly runRecorder?: AgentRunRecorder | null;
  readonly mediaRequests?: MediaRequests;
}

/** What a session needs of the view that shows its chat. */
export type ChatViewHandlers = Pick<
  AgentChatSessionConfig,
  | "persistenceMode"
  | "onPatchReady"
  | "onDetailView"
  | "onPianoRollFocus"
  | "onSelectTrack"
  | "onMessagesReloaded"
  | "onPersistMessages"
  | "replaceTaskList"
  | "settleOpenTasks"
  | "getAskQuestionContinuationOptions"
>;

interface ChatSessionRequest
  extends ChatViewHandlers,
    Pick<AgentChatSessionConfig, "chatId" | "projectId" | "initialMessages"> {}

/** The run of an earlier page that has asked the user something, and the call that asks. */
interface AskingRun {
  readonly run: AgentRun;
  readonly toolCallId: string;
}

/** Between two tries to read a chat that may still ask something. */
const FIRST_PAUSE_MS = 5000;
/**
 * The pause doubles from 5 seconds: 10, 20, 40, 80, 160. The next would be 320 and is cut to 300,
 * where it stays.
 */
const LONGEST_PAUSE_MS = 5 * 60 * 1000;

/** All chats that the agent works in, and what they share. */
export class ChatSessionRegistry {
  readonly #streams: ChatStreams;
  readonly #sessions = new Map<string, AgentChatSession>();
  /**
   * By project id. A queue outlives the sessions that use it and goes with pruneMutationQueue or
   * shutdown.
   */
  readonly #mutationQueues = new Map<string, MutationQueue>();
  /**
   * Keyed by session and not by chat id: a chat that is opened again has a new queue, and draining
   * the old session must find the old one. The entry vanishes with its session.
   */
  readonly #chatQueues = new WeakMap<AgentChatSession, ChatMutationQueue>();
  /**
   * Chat ids whose earlier message is being taken back. canStartAsk reads this set, so no new
   * question starts in such a chat.
   */
  readonly #preparingEdit = new Set<string>();
  /**
   * Holds project ids and chat ids side by side, so whoever wants to know whether a chat may go on
   * has to ask for both.
   */
  readonly #suppressedDrains = new Set<string>();
  /**
   * By project id. A promise stays here after it has succeeded, so a project is reconciled once
   * per recorder; a failed one is taken out and can be tried again.
   */
  readonly #reconciliations = new Map<string, Promise<void>>();
  /** By chat id. */
  readonly #askingRuns = new Map<string, AskingRun>();
  #deps: ChatSessionRegistryDeps;
  #client: LocalProjectBridge | null;
  #recorder: AgentRunRecorder | null;
  #foregroundChatId: string | null = null;

  constructor(deps: ChatSessionRegistryDeps) {
    // The defaults apply to undefined and not to null: a caller can pass null to do without a
    // local store even where a bridge exists.
    const { desktopLocalProjectClient: client = getLocalProjectBridge() ?? null } = deps;
    const { runRecorder = client && new AgentRunRecorder(client) } = deps;
    this.#deps = deps;
    this.#client = client;
    this.#recorder = runRecorder;
    this.#streams = new ChatStreams(deps.maxConcurrentStreams);
  }

  updateDeps(change: Partial<ChatSessionRegistryDeps>): void {
    this.#deps = { ...this.#deps, ...change };
    // Undefined leaves the client as it is, while null takes it away.
    if (change.desktopLocalProjectClient !== undefined) this.#client = change.desktopLocalProjectClient;
    if (change.runRecorder !== undefined) {
      this.#recorder = change.runRecorder;
      // What was reconciled belonged to the former recorder. The next request for a project begins
      // anew with this one.
      this.#reconciliations.clear();
    }
    // updateConfig is taken off its session and called alone, so it must not depend on being
    // called as a method.
    for (const { chatId, projectId, updateConfig } of this.#sessions.values()) {
      updateConfig({ ...this.#signIn(), ...this.#sharedOptions(chatId, projectId) });
    }
  }

  get maxConcurrentStreams(): number {
    return this.#streams.maxConcurrentStreams;
  }
  get foregroundChatId(): string | null {
    return this.#foregroundChatId;
  }
  setForegroundChatId(chatId: string | null): void {
    this.#foregroundChatId = chatId;
  }

  getSession = (chatId: string): AgentChatSession | undefined => this.#sessions.get(chatId);
  getProjectStatePort = (projectId: string): ProjectToolPort => bindProjectToolPort(this.#statePort, projectId);

  getOrCreateSession(request: ChatSessionRequest): AgentChatSession {
    const { chatId, projectId, initialMessages, ...handlers } = request;
    const existing = this.#sessions.get(chatId);
    if (existing) {
      // The session stays with the project it was made for, whatever the request says, and the
      // request's initialMessages are ignored: the conversation is already under way.
      existing.updateConfig({ ...handlers, ...this.#sharedOptions(chatId, existing.projectId) });
      return existing;
    }
    // Wraps the project's queue, so the chats of a project share one order of changes while the
    // part of a single chat can still be drained by itself.
    const mutationQueue = new ChatMutationQueue(this.#queueOf(projectId));
    const session = new AgentChatSession({
      chatId,
      projectId,
      initialMessages,
      ...handlers,
      apiBaseUrl: this.#deps.apiBaseUrl,
      statePort: this.#statePort,
      mutationQueue,
      onGeneratingChange: (id, isGenerating) => this.#streams.setGenerating(id, isGenerating),
      onRunLedgerTerminal: this.#streams.noteRunEnd,
      ...this.#signIn(),
      ...this.#sharedOptions(chatId, projectId),
    });
    // Registered before the reconciliation begins: #settle looks here for a live session, and
    // would otherwise write to the stored conversation behind its back.
    this.#sessions.set(chatId, session);
    this.#chatQueues.set(session, mutationQueue);
    // Not awaited, and it can't become an unhandled rejection, because failures are caught and
    // logged inside.
    void this.awaitProjectReconciliation(projectId);
    return session;
  }

  isChatGenerating = (chatId: string): boolean => this.#streams.generating.has(chatId);
  getGeneratingChatIds = (): ReadonlySet<string> => this.#streams.generating;
  /**
   * A chat whose session has been destroyed counts for no project, since its project is known from
   * the session alone.
   */
  activeGenerationsForProject = (projectId: string): string[] =>
    [...this.#streams.generating].filter((chatId) => this.#sessions.get(chatId)?.projectId === projectId);

  /**
   * Counts streams that are open. A place that is reserved but not yet used is missing here.
   */
  getActiveStreamCount = (): number => this.#streams.openCount;
  getStreamSnapshot = (): ChatStreamSnapshot => this.#streams.getSnapshot();
  canStartNewStream = (): boolean => this.#streams.canStart;
  reserveStream = (chatId: string): boolean => this.#streams.reserve(chatId);
  releaseStream = (chatId: string): void => this.#streams.release(chatId);
  subscribe = (listener: () => void): (() => void) => this.#streams.subscribe(listener);

  /** While a project is being left, or a chat deleted, what waits to be sent there stays where it is. */
  suppressFollowUpDrain = (id: string): void => void this.#suppressedDrains.add(id);
  resumeFollowUpDrain = (id: string): void => void this.#suppressedDrains.delete(id);
  isFollowUpDrainSuppressed = (id: string): boolean => this.#suppressedDrains.has(id);

  /** Waits until what an earlier page left unfinished is closed. When that fails, the chats work all the same. */
  async awaitProjectReconciliation(projectId: string): Promise<void> {
    try {
      await this.#reconcile(projectId);
    } catch (error) {
      const message = errorMessage(error);
      pageLogger.error("[ChatSessionRegistry] run reconciliation failed", { projectId, message });
    }
  }

  /**
   * The service may never have heard what a run has changed, as when the sign-in ran out: the agent would do it once more.
   * Answers whether the stored conversation has changed.
   */
  async settleEndedRun(projectId: string, run: Pick<AgentRun, "runId" | "chatId">): Promise<boolean> {
    try {
      const port = this.getProjectStatePort(projectId);
      // Without a recorder the answer is undefined, which is turned into "nothing changed".
      return (await this.#recorder?.settleEndedRun(run, port, this.#settle)) ?? false;
    } catch (error) {
      pageLogger.warn("[ChatSessionRegistry] The results of a run are missing in its chat:", error);
      return false;
    }
  }

  /** Asks once more what an earlier page has asked in the chat, if these are its messages and nobody has answered. */
  reopenQuestion(session: AgentChatSession, messages: readonly ChatMessage[]): boolean {
    const asking = this.#askingRuns.get(session.chatId);
    // A session that has been replaced must not use up the question; the entry stays for the one
    // that took its place.
    if (!asking || this.#sessions.get(session.chatId) !== session) return false;
    // Taking the entry out claims the run. The check in the background sees that its entry is gone
    // and stops, so the run isn't ended while the user answers.
    this.#askingRuns.delete(session.chatId);
    const { run, toolCallId } = asking;
    const question = openQuestionOf(messages);
    // Any open question is not enough, it must be the same call. If the run asked in call "q1" and
    // the messages now end in "q2", the run is ended and nothing is asked.
    if (question?.toolCallId === toolCallId) {
      session.reopenQuestion(run, question);
      return true;
    }
    // The chat has gone on elsewhere.
    this.#endAskingRun(run);
    return false;
  }

  abortProjectSessions(projectId: string): void {
    for (const session of this.#sessionsOf(projectId)) session.cancel();
  }

  async prepareProjectLeave(projectId: string): Promise<void> {
    // Comes before the cancellation, since a canceled turn would otherwise make room for the next
    // waiting message. It isn't lifted here: whoever comes back to the project calls
    // resumeFollowUpDrain.
    this.suppressFollowUpDrain(projectId);
    this.abortProjectSessions(projectId);
    await this.#deps.mediaRequests?.cancelForProject(projectId, "Project switched");
    // Comes last, so that changes already in the queue have finished before the caller goes on to
    // another project.
    await this.drainProjectMutations(projectId);
  }

  async drainProjectMutations(projectId: string): Promise<void> {
    // A project without a queue has nothing to wait for, and none is made for it.
    await this.#mutationQueues.get(projectId)?.drain(projectId);
  }

  runProjectMutation = <Result>(projectId: string, work: () => Result | Promise<Result>): Promise<Result> =>
    this.#queueOf(projectId).run(projectId, work);

  /** Takes an earlier message back, with what the agent did since if that is wanted. The chat rests meanwhile. */
  async prepareHistoricalMessageEdit(request: HistoricalEditRequest): Promise<HistoricalEditResult> {
    // Held in a constant, so that updateDeps can't exchange the client during the waits below.
    const client = this.#client;
    if (!client) throw new Error("Desktop local project repository is unavailable");
    const { chatId, projectId } = request;
    await this.awaitProjectReconciliation(projectId);
    // Asked twice: before queueing, to refuse at once, and again when the turn comes, since what
    // was idle then may be busy after the wait.
    const requireIdle = () => {
      const session = this.#sessions.get(chatId);
      // A reserved stream counts even before the session reports work. A session that belongs to
      // another project doesn't count.
      const isBusy = this.#streams.isReserved(chatId) || (session?.projectId === projectId && session.isBusy());
      if (isBusy || waitsForApproval(projectId)) {
        throw new Error("Agent generation already in progress");
      }
    };
    // From this check to the add below nothing is awaited, so two calls for one chat can't both
    // get through.
    if (this.#preparingEdit.has(chatId)) throw new Error("Agent generation already in progress");
    requireIdle();
    this.#preparingEdit.add(chatId);
    try {
      return await this.runProjectMutation(projectId, async () => {
        requireIdle();
        // Before the store creates the run: nobody may take it for a leftover.
        this.#recorder?.noteOwnRun(request);
        return client.prepareHistoricalMessageEdit(request);
      });
    } finally {
      // Runs after a failure as well; otherwise the chat would refuse questions and edits from
      // then on.
      this.#preparingEdit.delete(chatId);
    }
  }

  async shutdown(): Promise<void> {
    const sessions = [...this.#sessions.values()];
    for (const session of sessions) {
      // Before cancel, as when a project is left: no waiting message may start a turn while the
      // page goes down.
      this.suppressFollowUpDrain(session.projectId);
      session.cancel();
    }
    await this.#deps.mediaRequests?.shutdown("Session shutdown");
    await Promise.all(sessions.map(({ projectId }) => this.drainProjectMutations(projectId)));
    // The ids are read anew, so sessions opened during the waits above are destroyed too.
    for (const chatId of [...this.#sessions.keys()]) this.destroyChatSession(chatId);
    this.#mutationQueues.clear();
    // Ends the checks in the background, which go on only while their entry is here. The runs stay
    // open in the store.
    this.#askingRuns.clear();
    this.#preparingEdit.clear();
    this.#streams.forgetAll();
  }

  pruneIdleSessionsForProject(projectId: string): void {
    for (const { chatId } of this.#sessionsOf(projectId)) {
      // Idle sessions are destroyed without a drain; those still generating stay.
      if (!this.isChatGenerating(chatId)) this.destroyChatSession(chatId);
    }
  }

  pruneMutationQueue(projectId: string): void {
    // Doesn't wait for the work in the queue, unlike drainProjectMutations. The next change to the
    // project gets a new queue.
    this.#mutationQueues.get(projectId)?.clear();
    this.#mutationQueues.delete(projectId);
  }

  /**
   * Ends the session at once and waits for nothing; destroyChatSessionAndDrain is the way to let
   * queued changes finish first. A question left by an earlier page stays in #askingRuns, so that
   * a later session can still ask it.
   */
  destroyChatSession(chatId: string): void {
    const session = this.#sessions.get(chatId);
    if (!session) return;
    session.destroy();
    this.#sessions.delete(chatId);
    this.#streams.forget(chatId);
    if (this.#foregroundChatId === chatId) this.#foregroundChatId = null;
    // Can go unawaited because #cancelMediaRequests catches its own failures.
    void this.#cancelMediaRequests(chatId);
  }

  /** Ends the chat's work first. What waits there would begin the next turn, which nobody could see or stop. */
  async deleteChat(chatId: string, remove: () => Promise<void>): Promise<void> {
    this.suppressFollowUpDrain(chatId);
    try {
      // The chat's own changes have finished before it is removed, so none of them writes to it
      // afterwards.
      await this.destroyChatSessionAndDrain(chatId);
      await remove();
      // The view may have opened it once more in between.
      this.destroyChatSession(chatId);
    } finally {
      // Also when removing fails: the chat is then still there and must be able to go on.
      this.resumeFollowUpDrain(chatId);
    }
  }

  async destroyChatSessionAndDrain(chatId: string): Promise<void> {
    // Done before looking for a session, because a chat with an open question may not have been
    // opened on this page. The entry goes first, so no view can take up a run that is being ended.
    const asking = this.#askingRuns.get(chatId);
    this.#askingRuns.delete(chatId);
    if (asking) this.#endAskingRun(asking.run);
    const session = this.#sessions.get(chatId);
    if (!session) return;
    session.cancel();
    await this.#cancelMediaRequests(chatId);
    // Waits for this chat's changes and not for those of the whole project.
    await this.#chatQueues.get(session)?.drain(session.projectId);
    this.destroyChatSession(chatId);
  }

  async #cancelMediaRequests(chatId: string): Promise<void> {
    // Swallows the failure, so that a request that can't be canceled doesn't keep the chat from
    // being drained and destroyed.
    try {
      await this.#deps.mediaRequests?.cancelForChat(chatId, "Chat disposed");
    } catch (error) {
      pageLogger.warn("[ChatSessionRegistry] A chat's media requests were not canceled:", error);
    }
  }

  get #statePort(): ProjectToolPort {
    return this.#deps.statePort ?? defaultProjectToolPort;
  }

  #sessionsOf = (projectId: string): AgentChatSession[] =>
    [...this.#sessions.values()].filter((session) => session.projectId === projectId);

  #queueOf(projectId: string): MutationQueue {
    const queue = this.#mutationQueues.get(projectId) ?? new MutationQueue();
    // Stored at once, so that later callers share the new queue instead of each making one.
    this.#mutationQueues.set(projectId, queue);
    return queue;
  }

  #signIn(): Pick<AgentChatSessionConfig, "getAuthToken" | "refreshSession" | "getSessionExpiresAt"> {
    const { getAuthToken, refreshSession, getSessionExpiresAt } = this.#deps;
    return { getAuthToken, refreshSession, getSessionExpiresAt };
  }

  /** What a session gets anew whenever it is asked for: it must not hold on to what has been replaced. */
  #sharedOptions(chatId: string, projectId: string) {
    // Most of these look into the registry when they are called and so stay current by themselves.
    // The recorder is passed as a value, which is why updateDeps has to hand the options out
    // again.
    return {
      isForeground: () => this.#foregroundChatId === chatId,
      canStartAsk: () => !this.#preparingEdit.has(chatId),
      // A chat that is at work may open another stream though no place is free. With five of five
      // taken, those five go on and a sixth has to wait.
      canStartStream: () => this.#streams.canStart || this.isChatGenerating(chatId),
      reserveStream: () => this.reserveStream(chatId),
      releaseStream: () => this.releaseStream(chatId),
      onProviderStreamChange: (id, isOpen) => this.#streams.setStreaming(id, isOpen),
      runRecorder: this.#recorder ?? undefined,
      ensureRunsReconciled: () => this.awaitProjectReconciliation(projectId),
      getModelRequest: () => this.#deps.getModelRequest?.() ?? {},
      loadChats: (id) => chatStore.getState().loadChats(id),
      refreshChatList: (project, chat) => defaultRefreshChatList(chatStore, project, chat),
      onMessagesReceived(messages) {
        // A message that has arrived in the conversation no longer needs its mark as being sent.
        for (const { id } of messages) chatStore.getState().endSending(id);
      },
      onRecordUserMessage: (message) => chatActivityStore.getState().recordUserMessage(message),
    } satisfies Partial<AgentChatSessionConfig>;
  }

  #reconcile(projectId: string): Promise<void> {
    const recorder = this.#recorder;
    if (!recorder) return Promise.resolve();
    const known = this.#reconciliations.get(projectId);
    // Callers share one reconciliation, whether it is still running or done.
    if (known) return known;
    const reconciliation = recorder
      .reconcileProject(projectId, this.getProjectStatePort(projectId), this.#settle, this.#isAsking)
      .catch((error) => {
        // Compares before deleting: updateDeps may have cleared the map and a newer reconciliation
        // may stand here by now, which must stay.
        if (this.#reconciliations.get(projectId) === reconciliation) this.#reconciliations.delete(projectId);
        // Passed on, so that those who wait learn of it; awaitProjectReconciliation turns it into
        // a log entry.
        throw error;
      })
      // Also when one run can't be closed yet: the others are.
      .finally(this.#streams.noteRunEnd);
    this.#reconciliations.set(projectId, reconciliation);
    return reconciliation;
  }

  #settle = async (
    { chatId, runId }: Pick<AgentRun, "runId" | "chatId">,
    step: AgentRunStep,
    receipt: ProjectMutationReceipt,
  ): Promise<boolean> => {
    const output = toolResultFromReceipt(receipt, step);
    // No output can be made from this receipt, so the step counts as not settled.
    if (!output) return false;
    const call = { toolCallId: step.stepId, toolName: step.toolName };
    // The live session goes first. Without one, or if it doesn't take the result, the stored
    // conversation is changed instead.
    const isShown = await this.#sessions.get(chatId)?.reconcileToolOutputForRun(call, output, runId);
    return isShown || settleStoredToolOutput(chatId, call, output);
  };

  /** All chats of the project wait for the answer, and the service may take its time: what it has is read afterwards. */
  #isAsking = async (run: AgentRun, { stepId, toolName }: AgentRunStep): Promise<boolean> => {
    // A step of another kind has no user to wait for, and is left to the recorder.
    if (!toolAwaitsAnswers(toolName)) return false;
    const asking = { run, toolCallId: stepId };
    // One entry per chat: a later asking run replaces an earlier one, whose check then finds a
    // different entry and stops.
    this.#askingRuns.set(run.chatId, asking);
    void this.#endUnlessAsking(asking);
    return true;
  };

  /** The chat may have been deleted, or have gone on elsewhere, and perhaps nobody opens it here. */
  async #endUnlessAsking(asking: AskingRun): Promise<void> {
    const { run, toolCallId } = asking;
    // Compares the entry itself and not just the chat id, since another run may have taken its
    // place during a pause.
    const isUnopened = () => this.#askingRuns.get(run.chatId) === asking;
    for (let pauseMs = FIRST_PAUSE_MS; isUnopened(); pauseMs = Math.min(pauseMs * 2, LONGEST_PAUSE_MS)) {
      try {
        const messages = await chatStore.getState().loadChatMessages(run.chatId);
        // The question is still open. The entry stays, and reopenQuestion can ask it once the chat
        // is opened.
        if (openQuestionOf(messages)?.toolCallId === toolCallId) return;
        break;
      } catch (error) {
        // A deleted chat won't come back, so the run can be ended. Other failures say nothing
        // about the question, and the chat is read again after the pause.
        if (describeApiError(error).status === 404) break;
        await new Promise((resolve) => setTimeout(resolve, pauseMs));
      }
    }
    // A view may have claimed the question while the messages were on their way; its run must then
    // go on.
    if (!isUnopened()) return;
    this.#askingRuns.delete(run.chatId);
    this.#endAskingRun(run);
  }

  /** Only what an ended run has changed can be reviewed. */
  #endAskingRun({ runId }: AgentRun): void {
    // Without a recorder the whole chain is skipped. A failure to cancel is logged and not thrown,
    // as the callers don't wait for it.
    this.#recorder
      ?.cancelRun(runId)
      .then(this.#streams.noteRunEnd, (error) =>
        pageLogger.warn("[ChatSessionRegistry] A run whose question is gone was not ended:", error),
      );
  }
}

/** A change that waits for the user's word holds the project's queue: what stands behind it would wait without a sign. */
const waitsForApproval = (projectId: string): boolean =>
  getOperationConfirmationRegistry()
    .getSnapshot()
    .some((request) => request.projectId === projectId);
