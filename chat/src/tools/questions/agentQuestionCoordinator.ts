/*
 * Carries a question from the agent to the user and the answers back into the same run. open
 * stores the question, answer and skip replace it with a changed copy, and submit starts the
 * continuation. That one waits for the asking reply to end, attaches the answers to the messages,
 * saves them and sends the next request. Since the user may stop or start something new during
 * each wait, the question is checked again after it. A failure on the way repairs the messages and
 * stops the agent.
 */
import { type AskQuestionInput, repairInterruptedChatMessages } from "@corvane/agent-contracts";
import { pageLogger } from "@corvane/page/log";
import { errorMessage } from "@corvane/sound-catalog";
import type { ChatMessage } from "../../session/chatMessage.ts";
import type { SettledCall } from "../dispatch/toolCallSettlementRouter.ts";
import type { ToolResultEnvelope } from "../results/toolResultEnvelope.ts";
import {
  answersToSend,
  isAnswered,
  type PendingQuestion,
  type QuestionAnswer,
  withAnswer,
  withSkip,
} from "./pendingQuestion.ts";

/** What the next request of the chat is to be sent with. */
export interface ContinuationOptions {
  /**
   * This and projectId are compared with the host's own before anything is sent.
   */
  readonly chatId: string;
  readonly projectId: string;
  readonly clientContext?: unknown;
  readonly modelRequest?: unknown;
  readonly persistenceMode?: "client" | "server";
}

export interface QuestionCoordinatorHost {
  readonly chatId: string;
  readonly projectId: string;
  readonly messages: readonly ChatMessage[];
  replaceMessages(messages: readonly ChatMessage[]): void;
  isRunCurrent(token: number): boolean;
  isQuestionRunCurrent(token: number, runId: string): boolean;
  /** Answers whether the output has reached the messages. */
  settleToolOutput(call: SettledCall, output: unknown, runId: string): Promise<boolean>;
  appendEvent(type: "tool_result", payload: object, runId: string): void;
  finishStep(stepId: string, output: unknown): Promise<void>;
  readonly canPersistMessages: boolean;
  persistMessages(): Promise<void>;
  continuationOptions(): Promise<ContinuationOptions | null>;
  /** False when too many chats are at work. */
  reserveStream(token: number): boolean;
  releaseStream(token: number): void;
  noteStreamLimitReached(): void;
  /** Ends with the reply's stream. */
  sendContinuation(options: ContinuationOptions): Promise<void>;
  readonly isGenerating: boolean;
  syncGeneratingState(): void;
  notify(): void;
  stop(): void;
}

/** Holds an answer back until the reply that asked has ended. */
export interface OriginFinishGate {
  readonly toolCallId: string;
  readonly token: number;
  readonly finished: Promise<void>;
  readonly release: () => void;
}

/** How a reply's stream ended. */
interface StreamFinish {
  readonly finishReason?: string;
  readonly isAbort?: boolean;
  readonly isDisconnect?: boolean;
  readonly isError?: boolean;
}

/** Lets the agent ask the user, and go on in the same turn with the answers. */
export class AgentQuestionCoordinator {
  readonly #host: QuestionCoordinatorHost;
  #pending: PendingQuestion | null = null;
  #gate: OriginFinishGate | null = null;

  constructor(host: QuestionCoordinatorHost) {
    this.#host = host;
  }

  get pending(): PendingQuestion | null {
    return this.#pending;
  }

  open(runId: string, token: number, toolCallId: string, input: AskQuestionInput): void {
    this.#pending = { runId, token, toolCallId, input, responses: [], submitting: false };
  }

  /**
   * The question goes before the gate is released, so a continuation that waits there wakes up,
   * finds its question gone and ends quietly.
   */
  clear(): void {
    this.#pending = null;
    const gate = this.#gate;
    this.#gate = null;
    gate?.release();
  }

  answer = (toolCallId: string, questionId: string, answer: QuestionAnswer): boolean =>
    this.#store(toolCallId, (pending) => withAnswer(pending, questionId, answer));

  skip = (toolCallId: string, questionId: string): boolean =>
    this.#store(toolCallId, (pending) => withSkip(pending, questionId));

  submit(toolCallId: string): boolean {
    const pending = this.#openQuestion(toolCallId);
    if (!pending || !isAnswered(pending)) return false;
    // From here on answer, skip and a second submit are refused. The copy is also what the
    // continuation must hold, because the object from before is no longer live.
    this.#pending = { ...pending, submitting: true };
    this.#publish();
    void this.#continueWith(this.#pending);
    return true;
  }

  openOriginFinishGate(toolCallId: string, token: number): OriginFinishGate | undefined {
    // One gate at a time: the second caller gets undefined, which clearOriginFinishGate accepts.
    if (this.#gate) return undefined;
    const { promise: finished, resolve: release } = Promise.withResolvers<void>();
    this.#gate = { toolCallId, token, finished, release };
    return this.#gate;
  }

  clearOriginFinishGate(gate: OriginFinishGate | undefined): void {
    // A late call with an old gate leaves a newer one alone.
    if (gate && this.#gate === gate) this.#gate = null;
  }

  /** To be called when a reply has ended, and everything that follows from that is done. */
  async resolveOriginFinish(finish: StreamFinish, token: number): Promise<void> {
    const gate = this.#gate;
    if (gate?.token !== token) return;
    // Only a clean end with "tool-calls" leaves room for an answer. A reply that was aborted, cut
    // off or failed can't be continued, even if it gives that reason.
    const waitsForResults =
      finish.finishReason === "tool-calls" && !finish.isAbort && !finish.isDisconnect && !finish.isError;
    if (!waitsForResults) {
      // Awaited before the release, so an answer that waits at the gate goes on only when the
      // interruption is done. If the pending question belongs to another call, null is passed.
      await this.#interrupt(this.#pending?.toolCallId === gate.toolCallId ? this.#pending : null, token);
    }
    // The gate may have been cleared or replaced during the wait. Releasing it twice does no harm,
    // as a promise settles once.
    if (this.#gate === gate) this.#gate = null;
    gate.release();
  }

  #store(toolCallId: string, change: (pending: PendingQuestion) => PendingQuestion | null): boolean {
    const pending = this.#openQuestion(toolCallId);
    // Null, from a closed question or a refused change, leaves the state as it was and notifies
    // nobody.
    const changed = pending && change(pending);
    if (!changed) return false;
    this.#pending = changed;
    this.#host.notify();
    return true;
  }

  /** The question, as long as it can be answered. */
  #openQuestion(toolCallId: string): PendingQuestion | null {
    const pending = this.#pending;
    return pending?.toolCallId === toolCallId && !pending.submitting && this.#isLive(pending) ? pending : null;
  }

  /**
   * Compares the object, not its ids: every answer, skip, submit, clear or open puts another value
   * in its place and so ends the life of the old one.
   */
  #isLive = (question: PendingQuestion): boolean =>
    this.#pending === question && this.#host.isQuestionRunCurrent(question.token, question.runId);

  async #continueWith(question: PendingQuestion): Promise<void> {
    const { token, toolCallId } = question;
    try {
      // The user can submit while the reply that asked is still streaming.
      if (this.#gate?.toolCallId === toolCallId && this.#gate.token === token) await this.#gate.finished;
      if (!this.#isLive(question)) return;
      if (!(await this.#attachAnswer(question))) return;
      const options = await this.#host.continuationOptions();
      if (!this.#isLive(question)) return;
      // Missing options fail here too, since undefined equals no chat id.
      if (options?.chatId !== this.#host.chatId || options.projectId !== this.#host.projectId) {
        throw new Error("Question continuation is no longer available.");
      }
      if (!this.#host.reserveStream(token)) {
        this.#host.noteStreamLimitReached();
        throw new Error("Question continuation could not reserve a provider stream.");
      }
      // The question is dropped as soon as the request is under way, not when its stream ends. The
      // continued reply may ask something new through open, and clearing after the wait would wipe
      // that out.
      const ended = this.#host.sendContinuation(options);
      this.#pending = null;
      this.#publish();
      try {
        await ended;
      } finally {
        // The place is kept if the host is generating at this point.
        if (!this.#host.isGenerating) this.#host.releaseStream(token);
      }
    } catch (error) {
      const message = errorMessage(error);
      pageLogger.error("[AgentChatSession] question continuation failed", { message });
      // If the stream fails after sending, the question is already gone, so only a run that is
      // still current is interrupted.
      await this.#interrupt(question, token);
    }
  }

  /** False when somebody has stopped the agent in the meantime. */
  async #attachAnswer(question: PendingQuestion): Promise<boolean> {
    const { runId, toolCallId } = question;
    const toolName = "ask_question";
    const output: ToolResultEnvelope = {
      status: "success",
      runId,
      stepId: toolCallId,
      data: { responses: answersToSend(question) },
    };
    const isAttached = await this.#host.settleToolOutput({ toolCallId, toolName }, output, runId);
    // Asked before isAttached: when the user has stopped in the meantime, a missing attachment is
    // no error.
    if (!this.#isLive(question)) return false;
    if (!isAttached) throw new Error("Question answer could not be attached.");
    this.#host.appendEvent("tool_result", { toolName, toolCallId, output }, runId);
    await this.#host.finishStep(toolCallId, output);
    if (!this.#isLive(question)) return false;
    if (!this.#host.canPersistMessages) {
      throw new Error("Question continuation message persistence is unavailable.");
    }
    // The answer is saved before the continuation is requested; if saving fails, nothing is sent.
    await this.#host.persistMessages();
    return this.#isLive(question);
  }

  /** Closes what was asked, tells it in the chat, and stops the agent, unless it is at something new already. */
  async #interrupt(question: PendingQuestion | null, token: number): Promise<void> {
    // It takes both a replaced question and a run that is no longer current. Without a question it
    // is never over, so the stop always follows.
    const isOver = () => question !== null && this.#pending !== question && !this.#host.isRunCurrent(token);
    if (isOver()) return;
    const { messages } = repairInterruptedChatMessages(this.#host.messages, this.#host.chatId, "always");
    this.#host.replaceMessages(messages as ChatMessage[]);
    // A failed save is only logged, so that the agent is stopped all the same.
    try {
      await this.#host.persistMessages();
    } catch (error) {
      const message = errorMessage(error);
      pageLogger.error("[AgentChatSession] failed to persist interrupted question", { message });
    }
    // Asked again because a new run may have begun during the save, and stop would hit that one.
    if (!isOver()) this.#host.stop();
  }

  #publish(): void {
    // The state is brought up to date first, so that whoever is notified reads the new one.
    this.#host.syncGeneratingState();
    this.#host.notify();
  }
}
