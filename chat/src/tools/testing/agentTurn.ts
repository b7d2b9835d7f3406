/*
 * Runs an agent's chat turns without a page: a user's text goes to the service, the tool calls
 * that come back are dispatched here, and their outputs are sent until a step has none to send.
 * The chat, dispatcher, question coordinator and run recorder share one set of variables: the
 * token, the run's id, the cancel flag and the list of running calls. "ask" sets these anew for
 * each turn, and the others read them through closures, so turns must be asked one after the
 * other. A question to the user ends "ask" early, and the coordinator carries on later through
 * "goOn".
 */
import { requireLocalProjectBridge } from "@corvane/page/project/core";
import { DefaultChatTransport } from "ai";
import { type ChatToolPart, isChatToolPart } from "../../session/chatMessage.ts";
import { HeadlessAgentChat } from "../../session/headlessAgentChat.ts";
import { MutationQueue } from "../../session/mutationQueue.ts";
import { AgentToolDispatcher, type ToolDispatchHost } from "../dispatch/agentToolDispatcher.ts";
import { type ToolCallOrigin, ToolCallSettlementRouter } from "../dispatch/toolCallSettlementRouter.ts";
import { defaultProjectToolPort } from "../ports/localProjectToolPort.ts";
import { bindProjectToolPort } from "../ports/projectBoundToolPort.ts";
import { AgentQuestionCoordinator } from "../questions/agentQuestionCoordinator.ts";
import { AgentRunRecorder } from "../runs/agentRunRecorder.ts";

interface AgentTurnSettings {
  readonly serviceUrl: string;
  readonly token: string;
  readonly projectId: string;
  readonly chatId: string;
}

/** The smallest session that a turn needs: it sends, runs the tools that the model calls, and sends their results. */
export function openAgentChat({ serviceUrl, token: bearer, projectId, chatId }: AgentTurnSettings) {
  const recorder = new AgentRunRecorder(requireLocalProjectBridge());
  const mutationQueue = new MutationQueue();
  const port = bindProjectToolPort(defaultProjectToolPort, projectId);
  const taskLists: object[] = [];
  let calls: Promise<void>[] = [];
  let token = 0;
  let runId = "";
  let cancelled = false;

  const chat = new HeadlessAgentChat({
    id: chatId,
    transport: new DefaultChatTransport({
      api: `${serviceUrl}/agent/chat`,
      headers: { Authorization: `Bearer ${bearer}` },
      body: { chatId, persistenceMode: "client" },
    }),
    // The dispatch isn't awaited here: its promise is kept, so that "ask" and "goOn" can wait for
    // the outputs once the reply has ended.
    onToolCall({ toolCall }) {
      calls.push(dispatcher.dispatch(toolCall));
    },
    onFinish: (finish) => void questions.resolveOriginFinish(finish, token),
  });
  // Built afresh at each use, since the token, the run's id and the cancel flag change while the
  // chat lives.
  const origin = (): ToolCallOrigin => ({
    runId,
    token,
    chatId,
    traceId: null,
    requestId: null,
    forceCancel: cancelled,
  });
  // Work begun under token 1 is no longer current once a second "ask" has made the token 2, even
  // though that also takes the cancel flag back.
  const isCurrent = (asked: number) => !cancelled && asked === token;
  const settlementRouter = new ToolCallSettlementRouter({
    getMessages: () => chat.messages,
    addToolOutput: (result) => chat.addToolOutput(result as Parameters<typeof chat.addToolOutput>[0]),
    replaceMessage: chat.headlessState.replaceMessage,
  });
  const nothing = () => {};
  const questions = new AgentQuestionCoordinator({
    chatId,
    projectId,
    canPersistMessages: true,
    isGenerating: false,
    get messages() {
      return chat.messages;
    },
    replaceMessages: (messages) => {
      chat.messages = [...messages];
    },
    isRunCurrent: isCurrent,
    isQuestionRunCurrent: isCurrent,
    // The dispatcher is declared further down and needs this coordinator through its host; the
    // closure looks it up only when a call is settled, so the circle does no harm.
    settleToolOutput: (call, output, run) => dispatcher.settleToolOutput(call, output, run),
    finishStep: (stepId, output) => recorder.finishStep(stepId, output, port.getWorkingGeneration()),
    persistMessages: async () => {},
    continuationOptions: async () => ({ chatId, projectId }),
    reserveStream: () => true,
    sendContinuation: goOn,
    appendEvent: nothing,
    releaseStream: nothing,
    noteStreamLimitReached: nothing,
    syncGeneratingState: nothing,
    notify: nothing,
    stop,
  });
  const host: ToolDispatchHost = {
    projectId,
    settlementRouter,
    questions,
    runRecorder: recorder,
    get currentOrigin() {
      return origin();
    },
    get isRunCancelled() {
      return cancelled;
    },
    get messages() {
      return chat.messages;
    },
    isInvocationCurrent: isCurrent,
    runForToken: () => ({ runId }),
    linkAssistantMessage: (run, messageId) => recorder.linkAssistantMessage(run.runId, messageId),
    executionContext: (call) => ({
      ...call,
      port,
      mutationQueue,
      projectId,
      replaceTaskList: async (list) => {
        taskLists.push(list);
        return { tasks: list.tasks };
      },
    }),
    trackToolCallStarted: nothing,
    trackToolCallFinished: nothing,
    appendEvent: nothing,
    syncGeneratingState: nothing,
    notify: nothing,
  };
  const dispatcher = new AgentToolDispatcher(host);

  // The tool parts after the last "step-start". With step-start, tool, step-start, text, the last
  // marker is at 2, so only the text is looked at and the result is empty. Without a marker the
  // index is -1, and the slice takes all parts.
  const lastStep = (): ChatToolPart[] => {
    const parts = chat.lastMessage?.parts ?? [];
    const step = parts.slice(parts.findLastIndex(({ type }) => type === "step-start") + 1);
    return step.filter(isChatToolPart) as unknown as ChatToolPart[];
  };

  async function goOn(): Promise<void> {
    for (;;) {
      // Sent without a text, so the model gets the outputs that the messages hold by now. Calls of
      // the new reply join the list before the next line waits for it.
      if (lastStep().length > 0) await chat.sendMessage();
      await Promise.all(calls);
      const step = lastStep();
      // One call without an available output, be it waiting for an answer or failed, ends the loop
      // for the whole step.
      if (cancelled || step.length === 0 || step.some(({ state }) => state !== "output-available")) return;
    }
  }

  function stop(): void {
    // Set before the origins are locked, because "origin" copies this flag into "forceCancel".
    cancelled = true;
    settlementRouter.lockPendingToolCallOriginsForCancel(origin());
    questions.clear();
    void chat.stop();
  }

  return {
    chat,
    recorder,
    questions,
    dispatcher,
    taskLists,
    port,
    stop,
    get runId() {
      return runId;
    },
    /** Ends when the model has no more to say, or waits for the user. */
    async ask(text: string): Promise<void> {
      // All four are set before the message is sent, since calls read them as soon as the reply
      // streams in.
      token += 1;
      cancelled = false;
      calls = [];
      runId = crypto.randomUUID();
      const startingWorkingGeneration = port.getWorkingGeneration();
      // Awaited, so that the run is on record before its first tool call can finish a step.
      await recorder.createRun({ runId, projectId, chatId, userMessageId: `m${token}`, startingWorkingGeneration });
      await chat.sendMessage({ text });
      await Promise.all(calls);
      if (!cancelled && lastStep().length > 0 && !questions.pending) await goOn();
    },
    said: () => chat.lastMessage?.parts.findLast((part) => part.type === "text")?.text,
    /** What each call of the tool was answered, the latest first. */
    outputsOf: (toolName: string): unknown[] => {
      const parts: readonly object[] = chat.messages.flatMap((message) => message.parts);
      const calls = parts.filter(isChatToolPart).filter(({ type }) => type === `tool-${toolName}`);
      return calls.map(({ output }) => output).reverse();
    },
  };
}
