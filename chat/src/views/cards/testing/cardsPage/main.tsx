// The cards of the calls that a test hands in, over a real project, with a real question behind "ask_question".
import type { AgentMutationTurn } from "@corvane/agent";
import {
  appStorePort,
  arrangementLayoutPort,
  compositionSlice,
  type ProjectListState,
  selectionSlice,
  shellSlice,
  shellStore,
  transportPort,
} from "@corvane/page/appState";
import { refreshWorkingProjection, requireLocalProjectBridge, startProjectSession } from "@corvane/page/project/core";
import { entityIntentSlice, projectionSlice } from "@corvane/page/project/read";
import { AuthProvider, catalogSlice, initializationSlice, sessionSlice } from "@corvane/page/session";
import { recordingPort, UserSettingsProvider } from "@corvane/page/settings";
import { composeStoreSlices, defineStoreSlice } from "@corvane/page/store";
import { AgentThemeProvider, applyStoredTheme } from "@corvane/page/theme";
import { PlatformAdapterContext } from "@corvane/page/ui";
import { confirmedRevision, type EngineProjectSnapshot } from "@corvane/project-ops";
import { useSyncExternalStore } from "react";
import { createRoot } from "react-dom/client";
import "../../../transcript/transcript.css";
import { ChatDisplayOptionsContext, DEFAULT_CHAT_DISPLAY_OPTIONS } from "../../../../session/chatDisplayOptions.ts";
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

declare global {
  var invokeStore: (channel: string, ...args: unknown[]) => Promise<unknown>;
}

globalThis.corvaneDesktop = {
  localProject: { invoke: (...call: [string]) => globalThis.invokeStore(...call), on: () => () => {} },
  userPreferences: { get: async () => ({}) },
} as never;

const { slice: projectListSlice } = defineStoreSlice<ProjectListState>("projectList", () => ({ projects: [] }));
const root = composeStoreSlices(
  ...[sessionSlice, initializationSlice, catalogSlice, shellSlice, compositionSlice, selectionSlice],
  ...[projectListSlice, projectionSlice, entityIntentSlice],
);
appStorePort.bind(root.api);
transportPort.bind({ read: () => ({ tempo: 120, masterVolumeDb: 0 }) as never, apply: () => {} });
arrangementLayoutPort.bind({ rememberSelectedTrack: () => {}, pruneTracks: () => {} });
recordingPort.bind({ read: () => ({}) as never, apply: () => {} });
root.bind();
applyStoredTheme();

interface ShownCall extends ToolCallView {
  readonly tool: string;
}

interface Shown {
  readonly calls: readonly ShownCall[];
  readonly media: Readonly<Record<string, MediaRequestSnapshot>>;
  readonly mutationTurn?: AgentMutationTurn;
  readonly expandMutationPreviews?: boolean;
  readonly localToolInteractions?: boolean;
  readonly usedSuggestions: Readonly<Record<string, boolean>>;
  readonly refusesMessages?: boolean;
  readonly theme: "studio" | "paper";
}

let shown: Shown = { calls: [], media: {}, usedSuggestions: {}, theme: "studio" };
const listeners = new Set<() => void>();
const log: unknown[][] = [];

function show(change: Partial<Shown>): void {
  shown = { ...shown, ...change };
  for (const listener of listeners) listener();
}

const subscribe = (listener: () => void) => {
  listeners.add(listener);
  return () => void listeners.delete(listener);
};

const confirmations = new OperationConfirmationRegistry();
const questions = new AgentQuestionCoordinator({
  chatId: "chat",
  projectId: "project",
  messages: [],
  canPersistMessages: true,
  isGenerating: false,
  isRunCurrent: () => true,
  isQuestionRunCurrent: () => true,
  async settleToolOutput({ toolCallId }, output) {
    const calls = shown.calls.map((call) =>
      call.callId === toolCallId ? { ...call, state: "output-available" as const, output } : call,
    );
    show({ calls });
    return true;
  },
  continuationOptions: async () => ({ chatId: "chat", projectId: "project" }),
  reserveStream: () => true,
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
  getByToolCallId: (id) => ({ handleGesture: (gesture: MediaRequestGesture) => log.push([id, gesture]) }),
};

function Cards() {
  const { calls, theme, usedSuggestions, mutationTurn, ...options } = useSyncExternalStore(subscribe, () => shown);
  const pendingQuestion = useSyncExternalStore(subscribe, () => questions.pending);
  const transcript = {
    hasUserRepliedAfter: false,
    usedSuggestions,
    pendingQuestion,
    mutationTurn,
    setUsedSuggestions: (id, isUsed) => show({ usedSuggestions: { ...usedSuggestions, [id]: isUsed } }),
    onSendMessage: async (text) => log.push(["send", text]) > 0 && !shown.refusesMessages,
    destructiveConfirmationsByToolCallId: new Map(confirmations.getSnapshot().map((each) => [each.stepId, each])),
    approveDestructiveOperation: confirmations.approve,
    rejectDestructiveOperation: confirmations.reject,
    answerQuestion: questions.answer,
    skipQuestion: questions.skip,
    submitQuestionAnswers: (id) => questions.submit(id),
  } as Partial<TranscriptContext> as TranscriptContext;
  return (
    <AgentThemeProvider themeId={theme} fontFamily="system" chatFontSizePx={13} onThemeChange={() => {}}>
      <ChatDisplayOptionsContext value={{ ...DEFAULT_CHAT_DISPLAY_OPTIONS, ...options }}>
        <MediaRequestsContext value={media}>
          <div className="chat-list" style={{ background: "var(--agent-surface-chrome)", paddingTop: 12 }}>
            <div className="chat-message assistant">
              {calls.map(({ tool, ...call }) =>
                isToolCallVisible(tool, call, transcript) ? renderToolCall(tool, call, transcript) : null,
              )}
            </div>
          </div>
        </MediaRequestsContext>
      </ChatDisplayOptionsContext>
    </AgentThemeProvider>
  );
}

Object.assign(globalThis, {
  cards: {
    show,
    log,
    ask: (...question: Parameters<AgentQuestionCoordinator["open"]>) => {
      questions.open(...question);
      show({});
    },
    confirm(request: OperationConfirmationRequest) {
      void confirmations.request(request).then((decision) => {
        log.push([request.stepId, decision]);
        show({});
      });
      show({});
    },
    formatRequest: () => shellStore.getState().exportFormatRequest,
    async start(project: EngineProjectSnapshot) {
      await requireLocalProjectBridge().seedProjectStateIfAbsent(project, confirmedRevision(project.revision));
      await refreshWorkingProjection(startProjectSession(project.projectId), "boot");
      const adapter = { notify: () => {} } as never;
      createRoot(document.getElementById("root")!).render(
        <PlatformAdapterContext value={adapter}>
          <AuthProvider adapter={adapter} client={undefined}>
            <UserSettingsProvider>
              <Cards />
            </UserSettingsProvider>
          </AuthProvider>
        </PlatformAdapterContext>,
      );
    },
  },
});
