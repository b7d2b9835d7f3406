// The cards of the calls that a test hands in, over a real project, with a real question behind "ask_question".
import type { AgentMutationTurn } from "@corvane/agent";
import { shellStore } from "@corvane/page/appState";
import { mountTestPage } from "@corvane/page/testing/mount";
import { useSyncExternalStore } from "react";
import "../../../transcript/transcript.css";
import { ChatDisplayOptionsContext, DEFAULT_CHAT_DISPLAY_OPTIONS } from "../../../../session/chatDisplayOptions.ts";
import { chatSlice } from "../../../../state/index.ts";
import {
  OperationConfirmationRegistry,
  type OperationConfirmationRequest,
} from "../../../../tools/ports/operationConfirmations.ts";
import { AgentQuestionCoordinator } from "../../../../tools/questions/agentQuestionCoordinator.ts";
import { isToolCallVisible, renderToolCall } from "../../../transcript/message/toolCallCards.tsx";
import {
  type MediaRequestGesture,
  type MediaRequestSnapshot,
  type MediaRequests,
  MediaRequestsContext,
} from "../../media/mediaRequests.ts";
import type { ToolCallView, TranscriptContext } from "../../toolCallCard.ts";

interface ShownCall extends ToolCallView {
  readonly tool: string;
}

/**
 * One object holds what a test can set. `Cards` takes out the fields that it needs itself and
 * spreads the rest over the default display options.
 */
interface Shown {
  readonly calls: readonly ShownCall[];
  readonly media: Readonly<Record<string, MediaRequestSnapshot>>;
  readonly mutationTurn?: AgentMutationTurn;
  readonly expandMutationPreviews?: boolean;
  readonly localToolInteractions?: boolean;
  readonly usedSuggestions: Readonly<Record<string, boolean>>;
  readonly refusesMessages?: boolean;
  readonly isAssistantBusy?: boolean;
}

/**
 * Replaced and never changed in place, because `useSyncExternalStore` compares references to
 * decide whether to render.
 */
let shown: Shown = { calls: [], media: {}, usedSuggestions: {} };
const listeners = new Set<() => void>();
/**
 * What the cards have asked for, in order, with entries such as ["send", text], ["stop"], [id,
 * gesture] and [stepId, decision].
 */
const log: unknown[][] = [];

/**
 * Even `show({})` makes a new object and so renders the cards again. State that lives outside
 * `shown`, such as the open confirmations, gets to the screen this way.
 */
function show(change: Partial<Shown>): void {
  shown = { ...shown, ...change };
  for (const listener of listeners) listener();
}

/**
 * Defined once outside the component: a new function at each render would make React unsubscribe
 * and subscribe again.
 */
const subscribe = (listener: () => void) => {
  listeners.add(listener);
  return () => void listeners.delete(listener);
};

const confirmations = new OperationConfirmationRegistry();
/**
 * The coordinator is the real one, while its ports are stubs: nothing is stored or streamed, and
 * the run always counts as current.
 */
const questions = new AgentQuestionCoordinator({
  chatId: "chat",
  projectId: "project",
  messages: [],
  canPersistMessages: true,
  isGenerating: false,
  isRunCurrent: () => true,
  isQuestionRunCurrent: () => true,
  async settleToolOutput({ toolCallId }, output) {
    // Stands in for the chat's messages. The call with this id gets its output and the state
    // "output-available", so a question's card changes from the form to the answers. Other calls
    // keep their identity.
    const calls = shown.calls.map((call) =>
      call.callId === toolCallId ? { ...call, state: "output-available" as const, output } : call,
    );
    show({ calls });
    return true;
  },
  continuationOptions: async () => ({ chatId: "chat", projectId: "project" }),
  reserveStream: () => true,
  // The pending question is kept by the coordinator and not in `shown`, so an empty change is
  // enough to have it read again.
  notify: () => show({}),
  finishStep: async () => {},
  persistMessages: async () => {},
  sendContinuation: async () => {},
  appendEvent() {},
  releaseStream() {},
  noteStreamLimitReached() {},
  syncGeneratingState() {},
  replaceMessages() {},
  stop: () => log.push(["stop"]),
});

const media: MediaRequests = {
  getPublicSnapshot: (id) => shown.media[id] ?? null,
  subscribe,
  // Any id gets a handler that just logs. A gesture therefore leaves the snapshot as it is, and a
  // test moves the card on with `show({ media })`.
  getByToolCallId: (id) => ({ handleGesture: (gesture: MediaRequestGesture) => log.push([id, gesture]) }),
};

function Cards() {
  const { calls, usedSuggestions, mutationTurn, isAssistantBusy, ...options } = useSyncExternalStore(
    subscribe,
    () => shown,
  );
  const pendingQuestion = useSyncExternalStore(subscribe, () => questions.pending);
  // Holds what these cards use, and the casts hide the rest from the compiler: a card that reads
  // `messageId`, for example, gets undefined here. Add a member when a card starts to need it.
  const transcript = {
    hasUserRepliedAfter: false,
    isAssistantBusy,
    usedSuggestions,
    pendingQuestion,
    mutationTurn,
    setUsedSuggestions: (id, isUsed) => show({ usedSuggestions: { ...usedSuggestions, [id]: isUsed } }),
    // `push` returns the new length, which is at least 1, so the comparison is true and
    // `refusesMessages` alone decides the result. A refused message is still in the log.
    onSendMessage: async (text) => log.push(["send", text]) > 0 && !shown.refusesMessages,
    destructiveConfirmationsByToolCallId: new Map(confirmations.getSnapshot().map((each) => [each.stepId, each])),
    approveDestructiveOperation: confirmations.approve,
    rejectDestructiveOperation: confirmations.reject,
    answerQuestion: questions.answer,
    skipQuestion: questions.skip,
    submitQuestionAnswers: (id) => questions.submit(id),
  } as Partial<TranscriptContext> as TranscriptContext;
  return (
    <ChatDisplayOptionsContext value={{ ...DEFAULT_CHAT_DISPLAY_OPTIONS, ...options }}>
      <MediaRequestsContext value={media}>
        <div
          className="chat-panel chat-list"
          tabIndex={-1}
          style={{ background: "var(--agent-surface-chrome)", paddingTop: 12 }}
        >
          <div className="chat-message assistant">
            {calls.map(({ tool, ...call }) =>
              isToolCallVisible(tool, call, transcript) ? renderToolCall(tool, call, transcript) : null,
            )}
          </div>
        </div>
      </MediaRequestsContext>
    </ChatDisplayOptionsContext>
  );
}

// `openCardsPage` calls the probe's functions by name through `globalThis.probe`, so a renamed one
// fails when the test runs, not when it compiles. Arguments come from another process and must
// survive serialization.
mountTestPage({
  slices: [chatSlice],
  probe: {
    show,
    log,
    ask: (...question: Parameters<AgentQuestionCoordinator["open"]>) => {
      questions.open(...question);
      show({});
    },
    confirm(request: OperationConfirmationRequest) {
      // The promise settles with the user's decision, which may be much later, so `confirm`
      // doesn't wait for it. The cards are rendered once now, to show the request, and once after
      // the decision, to read the registry's snapshot again.
      void confirmations.request(request).then((decision) => {
        log.push([request.stepId, decision]);
        show({});
      });
      show({});
    },
    formatRequest: () => shellStore.getState().exportFormatRequest,
  },
  view: <Cards />,
});
