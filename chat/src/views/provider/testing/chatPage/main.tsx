// The chat's provider with the plainest views that can use it: a list of chats, the messages and a composer.
import { automationRecordingSlice } from "@corvane/editors/automation";
import { recordingSlice } from "@corvane/editors/recording";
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
import { Button, PlatformAdapterContext } from "@corvane/page/ui";
import { transportSlice, transportStore } from "@corvane/playback/host";
import { confirmedRevision } from "@corvane/project-ops";
import { useEffect, useState } from "react";
import { createRoot } from "react-dom/client";
import {
  ChatRuntimeProvider,
  chatActivitySlice,
  chatSlice,
  chatStore,
  composerAttachmentsSlice,
} from "../../../../state/index.ts";
import {
  ChatProvider,
  ForceRevertDialog,
  ProjectSwitchProvider,
  useChatContext,
  useProjectNavigation,
} from "../../../index.ts";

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

/** A project of this device with two chats. */
async function openSong(): Promise<void> {
  const projectId = crypto.randomUUID();
  const store = requireLocalProjectBridge();
  const project = { id: projectId, name: "Song", revision: 1, tempo: 120, timeSignature: "4/4" };
  await store.seedProjectStateIfAbsent(
    { projectId, revision: 1, project, tracks: [], clips: [] },
    confirmedRevision(1),
  );
  await store.mergeCloudBackedDiscovery({ projectId, name: "Song" });
  await refreshWorkingProjection(startProjectSession(projectId), "boot");
  const chats = [
    await store.createLocalChat({ projectId, title: "New Chat" }),
    await store.createLocalChat({ projectId, title: "Other" }),
  ];
  const messages = [{ id: "old", role: "user", parts: [{ type: "text", text: "Old" }] }];
  await store.saveLocalChatMessages({ projectId, chatId: chats[1]!.id, messages });
  projectStore.setState({ projects: [{ id: projectId, name: "Song", lifecycle: "cloud_backed" }] });
  sessionStore.setState({ projectId, projectName: "Song" });
  chatStore.setState({
    availableChats: chats,
    currentChatId: chats[0]!.id,
    chatsByProjectId: new Map([[projectId, chats]]),
  });
}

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
  // A sign-in closes what was open before it.
  useEffect(() => {
    if (isAuthenticated) void openSong();
  }, [isAuthenticated]);
  if (!isAuthenticated) return null;
  return (
    <ChatRuntimeProvider apiBaseUrl={pageBuildSettings.serviceBaseUrl}>
      <ProjectSwitchProvider>
        <ChatProvider>
          <Panel />
        </ChatProvider>
      </ProjectSwitchProvider>
    </ChatRuntimeProvider>
  );
}

function Panel() {
  const chat = useChatContext();
  const { navigateToProject } = useProjectNavigation();
  const [isForcing, setForcing] = useState(false);
  const drafts = chatStore.use.composerDraftsByChatId();
  const { currentChatId, messages } = chat;
  const texts = messages.flatMap(({ parts }) => parts.flatMap((part) => (part.type === "text" ? part.text : [])));
  const first = messages[0]?.id ?? "";
  return (
    <main style={{ padding: 16 }}>
      {chat.availableChats.map(({ id, title }) => (
        <Button key={id} aria-pressed={id === currentChatId} onClick={() => chat.switchChat(id)}>
          {title}
        </Button>
      ))}
      <output>{chat.isLoadingMessages ? "loading" : texts.join(" | ")}</output>
      <p role="status">{chat.isAssistantBusy ? "busy" : "idle"}</p>
      <p role="alert">{chat.historicalMessageEditError}</p>
      <textarea
        aria-label="Message"
        value={(currentChatId && drafts.get(currentChatId)) || ""}
        onChange={({ target }) => chatStore.getState().setComposerDraft(currentChatId!, target.value)}
      />
      <Button onClick={() => void chat.onSendMessage()}>Send</Button>
      <Button onClick={chat.cancelGeneration}>Stop</Button>
      <Button onClick={() => chat.startHistoricalMessageEdit(first)}>Edit</Button>
      <Button onClick={() => void chat.submitHistoricalMessageEdit(first, "Hi again")}>Submit</Button>
      <Button onClick={() => void navigateToProject("elsewhere", "Elsewhere")}>Leave</Button>
      <Button onClick={() => setForcing(true)}>Force</Button>
      {isForcing && (
        <ForceRevertDialog
          entities={[{ entityType: "automation_lane", entityId: "volume" }]}
          onCancel={() => setForcing(false)}
          onForce={() => setForcing(false)}
        />
      )}
    </main>
  );
}

applyStoredTheme();
createRoot(document.getElementById("root")!).render(<Studio />);
