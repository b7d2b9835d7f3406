// The chat panel at its width in the studio, over the real store and service.
import { recordingCommands } from "@corvane/editors/recording";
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
import { ProjectCreationContext, projectSlice, projectStore } from "@corvane/page/project/catalog";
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
import {
  recordingPort,
  SettingsThemeProvider,
  UserSettingsProvider,
  useModelPresetsRefresh,
} from "@corvane/page/settings";
import { composeStoreSlices } from "@corvane/page/store";
import { applyStoredTheme } from "@corvane/page/theme";
import { Button, PlatformAdapterContext } from "@corvane/page/ui";
import { WorkspaceContextMenuProvider } from "@corvane/page/ui/menu/contextMenu";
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
  ChatPanel,
  ChatProvider,
  CurrentChatBreadcrumb,
  ProjectSwitchProvider,
  useChatContext,
  useModelControl,
} from "../../../index.ts";

const root = composeStoreSlices(
  ...[sessionSlice, syncSlice, projectSlice, initializationSlice, catalogSlice, chatSlice, chatActivitySlice],
  ...[composerAttachmentsSlice, selectionSlice, projectionSlice, modelPresetsSlice, entityIntentSlice, shellSlice],
  ...[transportSlice, compositionSlice],
);
root.bind();
appStorePort.bind(root.api as never);
transportPort.bind({ read: transportStore.getState, apply: transportStore.setState });
arrangementLayoutPort.bind({ rememberSelectedTrack: () => {}, pruneTracks: () => {} });
recordingPort.bind({ read: () => ({}) as never, apply: () => {} });
const startRecording = () => {
  document.title = "Recording";
};
recordingCommands.bind({ startRecording, stopRecording: () => {}, toggleRecording: () => {} });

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

/** A project of this device with an empty chat, and one in which the agent has set itself tasks. */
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
  const messages = Array.from({ length: 30 }, (_, index) => ({
    id: `old-${index}`,
    role: index % 2 ? "assistant" : "user",
    parts: [{ type: "text", text: index % 2 ? "The left hand plays on **every beat**, so there is no air." : "Why?" }],
  }));
  const tasks = [
    { content: "Listen to the second verse", status: "completed" },
    { content: "Thin the Rhodes, keep the top line", status: "cancelled" },
    { content: "Write the bass answer", status: "in_progress" },
    { content: "Check it against the vocal", status: "pending" },
  ];
  const agentTaskList = { version: 1, tasks, updatedAt: new Date().toISOString() };
  chats[1] = await store.updateLocalChat({ projectId, chatId: chats[1]!.id, metadata: { agentTaskList } });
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
    if (isAuthenticated && !new URLSearchParams(location.search).has("start")) void openSong();
  }, [isAuthenticated]);
  if (!isAuthenticated) return null;
  return (
    <ChatRuntimeProvider apiBaseUrl={pageBuildSettings.serviceBaseUrl}>
      <ProjectSwitchProvider>
        <ChatProvider>
          <ProjectCreationContext value={createAndOpenNewProject}>
            <WorkspaceContextMenuProvider>
              <Panel />
            </WorkspaceContextMenuProvider>
          </ProjectCreationContext>
        </ChatProvider>
      </ProjectSwitchProvider>
    </ChatRuntimeProvider>
  );
}

let created = 0;
async function createAndOpenNewProject(): Promise<void> {
  created += 1;
  document.title = `${created} created`;
  await openSong();
}

function Panel() {
  useModelPresetsRefresh();
  const modelControl = useModelControl();
  const { availableChats, switchChat } = useChatContext();
  return (
    <div style={{ display: "flex", flexDirection: "column", height: "100%" }}>
      <header style={{ display: "flex", gap: 8, alignItems: "center", height: 36, padding: "0 12px" }}>
        <CurrentChatBreadcrumb />
        <span className="grow" />
        {availableChats.map(({ id }, index) => (
          <Button key={id} size="row" onClick={() => switchChat(id)}>
            {index + 1}
          </Button>
        ))}
      </header>
      <ChatPanel modelControl={modelControl} />
    </div>
  );
}

applyStoredTheme();
createRoot(document.getElementById("root")!).render(<Studio />);
