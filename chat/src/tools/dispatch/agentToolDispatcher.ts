/*
 * Carries a tool call from the chat's reply to an output in its messages. dispatch claims the
 * call, finds its place in the turn's queue and passes it to #run, which executes it and leaves it
 * to #settle to write the output or to open a question. Outputs are written through
 * settleToolOutput, which also records with the run whether that worked. The host holds the
 * session's state. A call belongs to the token of the turn that it was claimed for, and isCurrent
 * is asked anew along the way, since the turn may be stopped during a wait.
 */
import { type AskQuestionInput, getToolDefinition, isToolName } from "@corvane/agent-contracts";
import { describeApiError } from "@corvane/page/api";
import { pageLogger } from "@corvane/page/log";
import { correlationRegistry } from "@corvane/page/project/core";
import { pickDefined } from "@corvane/sound-catalog";
import { chatErrorUserMessage } from "../../session/chatErrorUserMessage.ts";
import { type ChatMessage, isChatToolPart, lastStepParts } from "../../session/chatMessage.ts";
import { MutationQueue } from "../../session/mutationQueue.ts";
import { generationIfOpen } from "../ports/projectBoundToolPort.ts";
import type { AgentQuestionCoordinator, OriginFinishGate } from "../questions/agentQuestionCoordinator.ts";
import type { ToolExecutionContext, ToolExecutionResult, ToolInvocation } from "../runClientToolCall.ts";
import type { AgentRunRecorder } from "../runs/agentRunRecorder.ts";
import { type ToolCall, toolAwaitsAnswers } from "../toolCalls.ts";
import { agentToolExecutor } from "./agentToolExecutor.ts";
import type { SettledCall, ToolCallOrigin, ToolCallSettlementRouter } from "./toolCallSettlementRouter.ts";

/** A request's record in its session. */
interface DispatchedRun {
  readonly runId: string;
  readonly assistantMessageId?: string;
}

export interface ToolDispatchHost<Run extends DispatchedRun = DispatchedRun> {
  readonly projectId: string;
  readonly settlementRouter: ToolCallSettlementRouter;
  readonly questions: AgentQuestionCoordinator;
  readonly currentOrigin: ToolCallOrigin;
  readonly isRunCancelled: boolean;
  isInvocationCurrent(token: number, chatId: string | null): boolean;
  /**
   * When this is null, the call still runs, but no step activity begins and no message is linked.
   */
  runForToken(token: number): Run | null;
  linkAssistantMessage(run: Run, messageId: string): Promise<void> | void;
  /**
   * Without it, calls run and are settled all the same, but nothing is recorded.
   */
  readonly runRecorder?: AgentRunRecorder;
  executionContext(call: {
    readonly invocation: ToolInvocation;
    readonly runId?: string;
    readonly runRecorder?: AgentRunRecorder;
  }): ToolExecutionContext;
  readonly messages: readonly ChatMessage[];
  trackToolCallStarted(): void;
  /** Called when the output is in the messages: from then on the reply may go on. */
  trackToolCallFinished(): void;
  appendEvent(type: "tool_call" | "tool_result", payload: object, runId: string | null): void;
  syncGeneratingState(): void;
  notify(): void;
}

const NOT_ALONE =
  "The user wasn't asked: ask_question has to be the only call in an answer. The calls beside it have their own results. If the question still stands, ask it again by itself.";

/** Runs the tool calls of a chat's replies, and writes what they answer into the conversation. */
export class AgentToolDispatcher<Run extends DispatchedRun = DispatchedRun> {
  readonly #host: ToolDispatchHost<Run>;
  /** By turn: a call of a stopped turn that hangs doesn't hold up the next. */
  readonly #turns = new MutationQueue();

  constructor(host: ToolDispatchHost<Run>) {
    this.#host = host;
  }

  /**
   * Runs a reply's calls in their order, since a later one may build on what an earlier one did. Those that wait for the
   * user don't hold up the others. Never fails. The chat kit must not wait for it: a result can only be written while
   * the reply is being read on.
   */
  async dispatch(call: ToolCall): Promise<void> {
    const { toolCallId, toolName } = call;
    const { claimed, origin } = this.#host.settlementRouter.claimToolCall(toolCallId, this.#host.currentOrigin);
    // A call that can't be claimed ends here, before it is counted, correlated or queued.
    if (!claimed) return;
    const { token, chatId } = origin;
    // Reads forceCancel from the origin each time, so a later change is seen. The cancelled flag
    // below is fixed at this moment instead.
    const isCurrent = () => !origin.forceCancel && this.#host.isInvocationCurrent(token, chatId);
    const cancelled = origin.forceCancel || this.#host.isRunCancelled;
    const answerId = this.#answerOf(toolCallId);
    const invocation: ToolInvocation = { token, chatId, answerId, cancelled, isCurrent };
    // Opened before the first wait. It is cleared when the output is settled or the run fails.
    const gate =
      toolAwaitsAnswers(toolName) && isCurrent()
        ? this.#host.questions.openOriginFinishGate(toolCallId, token)
        : undefined;
    this.#registerCorrelation(toolCallId, origin);
    // In a stopped turn, only an unknown tool is dropped without a word. A known one goes on to
    // the executor, with an invocation that says it is no longer current.
    if (!isCurrent() && !isToolName(toolName)) return;

    const isTracked = isCurrent();
    // Before the wait: the turn stays busy while a call waits for its place.
    if (isTracked) this.#host.trackToolCallStarted();
    const turn = String(token);
    const run = () => this.#run(call, origin, invocation, gate);
    try {
      // A user-mediated call lets the calls ahead of it finish, then runs outside the queue: it
      // sees what they did, but those behind it needn't wait for the user.
      if (getToolDefinition(toolName)?.strategy === "user-mediated") await this.#turns.drain(turn).then(run);
      else await this.#turns.run(turn, run);
    } finally {
      // A call that was stale at its start was never counted, and one whose turn has ended since
      // doesn't report either.
      if (isTracked && isCurrent()) this.#host.trackToolCallFinished();
    }
  }

  async #run(
    call: ToolCall,
    { token, runId }: ToolCallOrigin,
    invocation: ToolInvocation,
    gate: OriginFinishGate | undefined,
  ): Promise<void> {
    const { toolCallId, toolName } = call;
    const run = this.#host.runForToken(token);
    const runRecorder = runId && invocation.isCurrent() ? this.#host.runRecorder : undefined;
    // A call that was stopped before it began has no step whose settlement could be recorded.
    const stepRunId = runRecorder ? runId : null;
    // Released in the finally block, so that the activity ends on success and failure alike.
    const release = run && runRecorder?.beginStepActivity(run.runId);
    try {
      this.#host.appendEvent("tool_call", { toolName, toolCallId }, runId);
      if (run && runRecorder) await this.#linkAssistantMessage(run, toolCallId);
      const context = this.#host.executionContext({
        invocation,
        ...(runId && { runId }),
        ...pickDefined({ runRecorder }),
      });
      const result = await agentToolExecutor.execute(call, context);
      await this.#settle(call, runId, result, context, stepRunId, gate);
    } catch (error) {
      // The error may have come before #settle could clear the gate, so it is cleared here too.
      this.#host.questions.clearOriginFinishGate(gate);
      const description = describeApiError(error);
      pageLogger.error("[AgentChatSession] tool call failed", { toolName, message: description.message });
      // The failure becomes the call's output, in words meant for the user, so that the call
      // doesn't stay open in the chat.
      await this.settleToolOutput(call, { status: "failure", error: chatErrorUserMessage(description) }, stepRunId);
    } finally {
      release?.();
    }
  }

  /** Answers whether the output is in the chat's messages. */
  async settleToolOutput(call: SettledCall, output: unknown, runId: string | null): Promise<boolean> {
    const { settlementRouter, runRecorder } = this.#host;
    const { toolCallId } = call;
    let isAttached = false;
    try {
      // The retry runs only when the first attempt answers false. If that attempt throws, the
      // error is logged and the output counts as not attached.
      isAttached =
        (await settlementRouter.settleToolOutputOnce(call, output)) ||
        (await settlementRouter.retryFailedSettlement(toolCallId));
    } catch (error) {
      pageLogger.error("[AgentChatSession] tool settlement failed", error);
    }
    if (!runId || !runRecorder) return isAttached;
    try {
      // A failure to record is only logged: it doesn't change the answer, which is about the
      // messages alone.
      await runRecorder.recordSettlement(toolCallId, isAttached ? "attached" : "retryable_failure");
    } catch (error) {
      pageLogger.error("[AgentChatSession] failed to persist tool settlement", error);
    }
    return isAttached;
  }

  async #settle(
    call: ToolCall,
    runId: string | null,
    { output, toolResultSent, deferred }: ToolExecutionResult,
    { invocation, port }: ToolExecutionContext,
    stepRunId: string | null,
    gate: OriginFinishGate | undefined,
  ): Promise<void> {
    const { toolCallId, toolName } = call;
    // The event follows the attempt to write the output, and is appended even if the output could
    // not be attached.
    const settle = async (settled: unknown) => {
      this.#host.questions.clearOriginFinishGate(gate);
      await this.settleToolOutput(call, settled, stepRunId);
      this.#host.appendEvent("tool_result", { toolName, toolCallId, output: settled }, runId);
    };
    if (!deferred) {
      // Without a deferred question, toolResultSent decides: when it is false, neither output nor
      // event is written.
      if (toolResultSent) await settle(output);
      return;
    }
    const refusal = this.#refusalOfQuestion(toolCallId, runId, invocation.isCurrent);
    if (refusal === null) {
      // runId can't be null here, since #refusalOfQuestion refuses a call without one. Nothing is
      // settled on this path: the call stays open for the user's answers.
      this.#host.questions.open(runId!, invocation.token, toolCallId, deferred.input as AskQuestionInput);
      this.#host.syncGeneratingState();
      this.#host.notify();
      return;
    }
    const refused = { status: "failure", ...(runId && { runId }), stepId: toolCallId, error: refusal };
    // The recorded step is closed as failed before the refusal is written. An error in that is
    // only logged, so the agent still gets its refusal.
    if (stepRunId) {
      await this.#host.runRecorder
        ?.finishStep(toolCallId, refused, generationIfOpen(port))
        .catch((error) => pageLogger.warn("[AgentChatSession] A refused question's step was not closed:", error));
    }
    await settle(refused);
  }

  /** Named by its first call. */
  #answerOf(toolCallId: string): string {
    const answers = this.#host.messages.map((message) =>
      lastStepParts(message).flatMap((part: object) => (isChatToolPart(part) ? [part.toolCallId] : [])),
    );
    // The calls of one step share an id: for calls a, b and c, each gets a. A call that isn't in
    // the messages yet stands for itself.
    return answers.find((calls) => calls.includes(toolCallId))?.[0] ?? toolCallId;
  }

  /** Null when the user can be asked. */
  #refusalOfQuestion(toolCallId: string, runId: string | null, isCurrent: () => boolean): string | null {
    if (!runId || !isCurrent()) return "Question request is no longer active.";
    // Open means that the call has no output yet, whether or not its input has fully arrived.
    const isOpen = (part: unknown) =>
      isChatToolPart(part) &&
      part.toolCallId === toolCallId &&
      (part.state === "input-available" || part.state === "input-streaming");
    const message = this.#host.messages.find(({ role, parts }) => role === "assistant" && parts.some(isOpen));
    if (!message) return "Question request is no longer available.";
    // What the agent has looked up before it asks stands in the same message.
    const toolParts = lastStepParts(message).filter(({ type }) => type.startsWith("tool-"));
    if (this.#host.questions.pending) return "Only one question request can be active at a time.";
    // The question's own part is in the list too, so 1 is a question by itself and 2 means that
    // another call stands beside it.
    return toolParts.length > 1 ? NOT_ALONE : null;
  }

  async #linkAssistantMessage(run: Run, toolCallId: string): Promise<void> {
    const message = this.#host.messages.find(
      ({ role, parts }) =>
        role === "assistant" && parts.some((part) => isChatToolPart(part) && part.toolCallId === toolCallId),
    );
    try {
      // A failed link is only logged, since the tool can run without it.
      if (message) await this.#host.linkAssistantMessage(run, message.id);
    } catch (error) {
      pageLogger.warn("[AgentChatSession] A run was not linked to its reply:", error);
    }
  }

  #registerCorrelation(toolCallId: string, { traceId, requestId, runId, chatId }: ToolCallOrigin): void {
    // Ids that are missing are left out, not stored as null.
    correlationRegistry.setToolContext(toolCallId, {
      ...(traceId && { traceId }),
      ...(requestId && { requestId }),
      ...(runId && { runId }),
      projectId: this.#host.projectId,
      ...(chatId && { chatId }),
    });
    // The call's id also serves as the id of the change it makes, so either one leads to the same
    // context.
    correlationRegistry.bindClientOperation(toolCallId, toolCallId);
  }
}
