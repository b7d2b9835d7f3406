// The changes panel beside the messages that it quotes. The test plays the agent, the user and the engine.
import { automationRecordingSlice } from "@corvane/editors/automation";
import { recordingSlice, recordingStore } from "@corvane/editors/recording";
import { ApiBootstrap } from "@corvane/page/api";
import {
  appStorePort,
  arrangementLayoutPort,
  compositionSlice,
  selectionSlice,
  shellSlice,
  transportPort,
} from "@corvane/page/appState";
import { desktopBridge, pageBuildSettings } from "@corvane/page/desktop";
import { modelPresetsSlice } from "@corvane/page/models";
import { projectSlice, projectStore } from "@corvane/page/project/catalog";
import {
  initOpQueueStore,
  type ProjectSession,
  refreshWorkingProjection,
  requireLocalProjectBridge,
  startProjectSession,
} from "@corvane/page/project/core";
import { entityIntentSlice, projectionSlice } from "@corvane/page/project/read";
import { createProjectSyncCoordinator, syncSlice } from "@corvane/page/project/sync";
import {
  type AuthClient,
  AuthProvider,
  catalogSlice,
  connectAuthClient,
  initializationSlice,
  type PlatformAdapter,
  sessionSlice,
  sessionStore,
  useAuth,
} from "@corvane/page/session";
import { recordingPort, SettingsThemeProvider, UserSettingsProvider } from "@corvane/page/settings";
import { composeStoreSlices } from "@corvane/page/store";
import { applyStoredTheme } from "@corvane/page/theme";
import { PlatformAdapterContext } from "@corvane/page/ui";
import { bindPlaybackControls, transportSlice, transportStore } from "@corvane/playback/host";
import { confirmedRevision, entityVersion, type ProjectOperation } from "@corvane/project-ops";
import { useEffect, useState } from "react";
import { createRoot } from "react-dom/client";
import {
  ChatRuntimeProvider,
  chatActivitySlice,
  chatSlice,
  chatStore,
  composerAttachmentsSlice,
} from "../../../../state/index.ts";
import { ChatProvider, ProjectSwitchProvider, useChatContext } from "../../../../views/index.ts";
import { ChangesPanel } from "../../ChangesPanel.tsx";

const root = composeStoreSlices(
  ...[sessionSlice, syncSlice, projectSlice, initializationSlice, catalogSlice, chatSlice, chatActivitySlice],
  ...[composerAttachmentsSlice, selectionSlice, projectionSlice, modelPresetsSlice, entityIntentSlice, shellSlice],
  ...[transportSlice, compositionSlice, recordingSlice, automationRecordingSlice],
);
root.bind();
appStorePort.bind(root.api as never);
transportPort.bind({ read: transportStore.getState, apply: transportStore.setState });
arrangementLayoutPort.bind({ rememberSelectedTrack: () => {}, pruneTracks: () => {} });
recordingPort.bind({ read: () => ({}) as never, apply: () => {} });

const bridge = desktopBridge();
const adapter: PlatformAdapter = {
  getAuthToken: async () => bridge?.getAuthToken(),
  setAuthToken: async (token) => void (await bridge?.setAuthToken(token)),
  getInstallationId: async () => "installation",
  getClientVersion: async () => "1.4.0",
  notify: () => {},
  flushPendingSync: async () => {},
  onFlushPendingSync: () => () => {},
  openExternal: () => {},
};

function startProjectClient(): void {
  initOpQueueStore();
  createProjectSyncCoordinator();
}

const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;
const [RHODES, BASS, DRUMS] = [id(1), id(2), id(3)];
const [CHORDS, LINE, BEAT] = [id(11), id(12), id(13)];

/** Four bars: in each, the given notes of the given length at the given beats. */
const bars = (pitches: readonly string[], beats: readonly number[], length: number) =>
  [1, 2, 3, 4]
    .flatMap((bar) => beats.flatMap((beat) => pitches.map((pitch) => `N: ${pitch} @${bar}:${beat} → ${length}`)))
    .join("\n");

const track = (trackId: string, name: string, colorIndex: number) => ({
  id: trackId,
  name,
  colorIndex,
  ravoscript: "",
  version: entityVersion(1),
  orderIndex: colorIndex,
  recordArmed: false,
  monitorEnabled: false,
});
const clip = (clipId: string, trackId: string, name: string, ravoscript: string) => ({
  id: clipId,
  trackId,
  name,
  ravoscript,
  version: entityVersion(1),
  startBeat: 32,
  lengthBeats: 16,
  contentOffsetBeats: 0,
});
const write = (clipId: string, ravoscript: string): ProjectOperation => ({
  type: "clip.update",
  clipId,
  patch: { ravoscript },
});

const projectId = crypto.randomUUID();
const chatId = crypto.randomUUID();
let session: ProjectSession;
/** The clips as they were before the agent came. */
let original: Readonly<Record<string, string>> = {};

/** The agent's whole work on one message, with all that is written down about it. */
async function playTurn(run: string, changes: readonly (readonly [toolName: string, ...ops: ProjectOperation[]])[]) {
  const store = requireLocalProjectBridge();
  const runId = `${projectId}-${run}`;
  await store.createAgentRun({ runId, projectId, chatId, userMessageId: `${run}-question` });
  for (const [ordinal, [toolName, ...ops]] of changes.entries()) {
    const [stepId, operationId, clientOpId] = ["step", "operation", "change"].map(
      (kind) => `${runId}-${kind}-${ordinal}`,
    ) as [string, string, string];
    await store.createAgentRunStep({ stepId, runId, ordinal, attempt: 1, toolName });
    await store.updateAgentRunStep({ stepId, lifecycle: "running" });
    const operation = { operationId, runId, stepId, idempotencyKey: clientOpId, operations: ops };
    await store.createAgentRunOperation({ ...operation, confirmationRequired: false });
    await store.applyLocalMutation({ projectId, clientOpId, ops });
    await store.updateAgentRunOperation({ operationId, lifecycle: "committed", receiptReference: clientOpId });
    await store.updateAgentRunStep({ stepId, lifecycle: "succeeded", settlementState: "attached" });
  }
  await store.updateAgentRun({ runId, lifecycle: "completed", assistantMessageId: `${run}-answer` });
}

const message = (messageId: string, role: string, text: string) => ({
  id: messageId,
  role,
  parts: [{ type: "text", text }],
});

async function openSong(): Promise<void> {
  const store = requireLocalProjectBridge();
  const project = { id: projectId, name: "Song", revision: 1, tempo: 120, timeSignature: "4/4" };
  const tracks = [track(RHODES, "Rhodes", 2), track(BASS, "Bass", 5), track(DRUMS, "Drums", 1)];
  const clips = [
    clip(CHORDS, RHODES, "Verse chords 2", bars(["F3", "Ab3", "C4", "Eb4"], [1, 3, 4], 0.8)),
    clip(LINE, BASS, "Verse bass", bars(["F1"], [1], 1.5)),
    clip(BEAT, DRUMS, "Beat", ""),
  ];
  await store.seedProjectStateIfAbsent({ projectId, revision: 1, project, tracks, clips }, confirmedRevision(1));
  await store.mergeCloudBackedDiscovery({ projectId, name: "Song" });
  const chat = await store.createLocalChat({ projectId, title: "Second verse", id: chatId } as never);
  const messages = [
    message("first-question", "user", "Add a beat."),
    message("first-answer", "assistant", "Done."),
    message("second-question", "user", "A bit slower, and softer strings"),
    message("second-answer", "assistant", "Done."),
    message(
      "third-question",
      "user",
      "Make the Rhodes breathe more in the second verse, and give the bass something to answer it with, please.",
    ),
    message("third-answer", "assistant", "The left hand plays on every beat, so there is no air."),
  ];
  await store.saveLocalChatMessages({ projectId, chatId: chat.id, messages });
  original = Object.fromEntries(clips.map(({ name, ravoscript }) => [name, ravoscript]));
  await playTurn("first", [["edit_ravoscript", write(BEAT, bars(["C2"], [1, 2, 3, 4], 0.25))]]);
  await playTurn("second", [["edit_project", { type: "project.update", updates: { tempo: 96 } }]]);
  await playTurn("third", [
    ["edit_ravoscript", write(CHORDS, `${bars(["F3", "Ab3", "C4", "Eb4"], [1], 2)}\n${bars(["G4"], [3], 1)}`)],
    [
      "edit_ravoscript",
      write(LINE, `${bars(["F1"], [1], 1.5)}\n${bars(["C2"], [3], 0.5)}\n${bars(["Eb2"], [4], 0.5)}`),
    ],
    ["edit_tracks", { type: "track.update", trackId: RHODES, updates: { volume: 0.7, pan: -0.5 } }],
  ]);
  session = startProjectSession(projectId);
  await refreshWorkingProjection(session, "boot");
  projectStore.setState({ projects: [{ id: projectId, name: "Song", lifecycle: "cloud_backed" }] });
  sessionStore.setState({ projectId, projectName: "Song" });
  chatStore.setState({
    availableChats: [chat],
    currentChatId: chat.id,
    chatsByProjectId: new Map([[projectId, [chat]]]),
  });
}

/** What the panel asks of the engine. */
const heard: unknown[] = [];
const note =
  (name: string) =>
  async (...args: unknown[]) =>
    void heard.push([name, ...args]);
let endPlayback = () => {};
bindPlaybackControls({
  setTrackInstrument: note("instrument"),
  prepareTrack: note("prepare"),
  async play(notesByTrack: object, length: number, { onComplete, ...options }: { onComplete(): void }) {
    heard.push(["play", notesByTrack, length, options]);
    endPlayback = onComplete;
    transportStore.setState({ isPlaying: true });
    return { error: null };
  },
  async stop() {
    heard.push(["stop"]);
    transportStore.setState({ isPlaying: false });
  },
} as never);

Object.assign(globalThis, {
  review: {
    heard,
    original: () => original,
    end: () => endPlayback(),
    play: () => transportStore.setState({ isPlaying: true }),
    record: (recordingStatus: "idle" | "recording") => recordingStore.setState({ recordingStatus }),
    /** The user's own edit. */
    async write(clipId: string, ravoscript: string) {
      await requireLocalProjectBridge().applyLocalMutation({
        projectId,
        clientOpId: crypto.randomUUID(),
        ops: [write(clipId, ravoscript)],
      });
      await refreshWorkingProjection(session, "boot");
    },
    async scripts() {
      const state = await requireLocalProjectBridge().getProjectState(projectId);
      return Object.fromEntries(state!.workingSnapshot.clips.map((each) => [each.name, each.ravoscript]));
    },
  },
});

function Studio() {
  const [client, setClient] = useState<AuthClient | null>();
  const [isReady, setReady] = useState(false);
  useEffect(() => {
    connectAuthClient(adapter).then(setClient);
  }, []);
  return (
    <PlatformAdapterContext value={adapter}>
      <AuthProvider adapter={adapter} client={client}>
        <ApiBootstrap
          adapter={adapter}
          baseUrl={pageBuildSettings.serviceBaseUrl}
          onReadyChange={setReady}
          startProjectClient={startProjectClient}
        />
        <UserSettingsProvider>
          <SettingsThemeProvider>{isReady && <Chat />}</SettingsThemeProvider>
        </UserSettingsProvider>
      </AuthProvider>
    </PlatformAdapterContext>
  );
}

function Chat() {
  const { isAuthenticated } = useAuth();
  const [isOpen, setOpen] = useState(false);
  // A sign-in closes what was open before it.
  useEffect(() => {
    if (isAuthenticated) void openSong().then(() => setOpen(true));
  }, [isAuthenticated]);
  if (!isAuthenticated || !isOpen) return null;
  return (
    <ChatRuntimeProvider apiBaseUrl={pageBuildSettings.serviceBaseUrl}>
      <ProjectSwitchProvider>
        <ChatProvider>
          <div style={{ display: "flex", height: "100%" }}>
            <Messages />
            <ChangesPanel />
          </div>
        </ChatProvider>
      </ProjectSwitchProvider>
    </ChatRuntimeProvider>
  );
}

function Messages() {
  const { messages } = useChatContext();
  return (
    <div className="scroll" style={{ flex: "0 0 42%", padding: 16 }}>
      {messages.map(({ id, parts }) => (
        <p key={id} data-message-id={id}>
          {parts.map((part) => (part.type === "text" ? part.text : ""))}
        </p>
      ))}
    </div>
  );
}

applyStoredTheme();
createRoot(document.getElementById("root")!).render(<Studio />);
