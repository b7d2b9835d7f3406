// All editors over a real project, real files and the real audio host, for tests in the real browser.

import { COMMAND_IDS, COMMANDS, resolveTheme } from "@corvane/agent";
import * as edges from "@corvane/agent/channels";
import { createDesktopBridge } from "@corvane/bridge";
import {
  appStorePort,
  arrangementLayoutPort,
  compositionSlice,
  getAppView,
  type ProjectListState,
  selectionSlice,
  selectionStore,
  shellSlice,
  shellStore,
  transportPort,
} from "@corvane/page/appState";
import { bindKeyboardCommandContext } from "@corvane/page/keyboard";
import { modelPresetsSlice } from "@corvane/page/models";
import { refreshWorkingProjection, requireLocalProjectBridge, startProjectSession } from "@corvane/page/project/core";
import { applyClipUpdate, redoLastChange, undoLastChange, updateTrack } from "@corvane/page/project/edit";
import { entityIntentSlice, parameterInteractionSlice, projectionSlice, selectTrack } from "@corvane/page/project/read";
import {
  AuthProvider,
  catalogSlice,
  initializationSlice,
  type PlatformAdapter,
  sessionSlice,
  sessionStore,
} from "@corvane/page/session";
import { recordingPort, UserSettingsProvider } from "@corvane/page/settings";
import { composeStoreSlices, defineStoreSlice } from "@corvane/page/store";
import { AgentThemeProvider } from "@corvane/page/theme";
import { PlatformAdapterContext } from "@corvane/page/ui";
import { WorkspaceContextMenuProvider } from "@corvane/page/ui/menu/contextMenu";
import { SidecarPlaybackBridge } from "@corvane/playback/bridge";
import { desktopAudioAnalysisPort, transportSlice, transportStore } from "@corvane/playback/host";
import { AudioAnalysisSessionCache, audioAnalysisServicesPort } from "@corvane/playback/plans";
import { playbackBridgeFactory } from "@corvane/playback/player";
import { confirmedRevision, type EngineProjectSnapshot } from "@corvane/project-ops";
import { createRoot } from "react-dom/client";
import { arrangementLayoutSlice, arrangementLayoutStore, arrangementSlice } from "../../../arrangement/index.ts";
import { automationRecordingSlice } from "../../../automation/index.ts";
import { FallingNotesView } from "../../../fallingNotes/index.ts";
import { drumPadGridSlice } from "../../../instruments/index.ts";
import { importAudioFileToTrack } from "../../../media/index.ts";
import { editingSlice, pianoRollLayoutSlice } from "../../../pianoRoll/index.ts";
import { VOICE_HASH, voicePeaks } from "../../../pianoRoll/testing/song.ts";
import { midiSlice, recordingSlice, recordingStore } from "../../../recording/index.ts";
import { initPlaybackEngine, runTransportCommand } from "../../../transport/index.ts";
import { viewCommandBehaviours, WorkspaceEditors } from "../../index.ts";

declare global {
  var invokeStudio: (channel: string, ...args: unknown[]) => Promise<unknown>;
}

const listeners = new Map<string, Set<(...payload: unknown[]) => void>>();
globalThis.hearStudio = (event, payload) => {
  for (const listener of listeners.get(event) ?? []) listener(payload);
};
const road = {
  invoke: (channel: string, ...args: unknown[]) => globalThis.invokeStudio(channel, ...args),
  send: () => {},
  callSync: () => null,
  on(channel: string, listener: (...payload: unknown[]) => void) {
    const heard = listeners.get(channel) ?? new Set();
    listeners.set(channel, heard.add(listener));
    return () => void heard.delete(listener);
  },
  filePath: () => "",
};
const desktop = createDesktopBridge(road, edges, {
  platform: "linux",
  featureFlagsOverride: "",
  addresses: {} as never,
});
const { readPeakCache } = desktop.audioImport;
globalThis.corvaneDesktop = {
  ...desktop,
  audioImport: {
    ...desktop.audioImport,
    // The song's voice is only drawn.
    readPeakCache: (request: { contentHash: string }) =>
      request.contentHash === VOICE_HASH ? { ok: true, entry: voicePeaks() } : readPeakCache(request as never),
  },
} as never;

const { slice: projectListSlice } = defineStoreSlice<ProjectListState>("projectList", () => ({ projects: [] }));
const root = composeStoreSlices(
  ...[sessionSlice, initializationSlice, catalogSlice, shellSlice, compositionSlice, selectionSlice],
  ...[projectListSlice, projectionSlice, entityIntentSlice, parameterInteractionSlice, modelPresetsSlice],
  ...[transportSlice, automationRecordingSlice, recordingSlice, midiSlice, drumPadGridSlice],
  ...[editingSlice, arrangementSlice, arrangementLayoutSlice, pianoRollLayoutSlice],
);
appStorePort.bind(root.api);
transportPort.bind({ read: transportStore.getState, apply: transportStore.setState });
recordingPort.bind({ read: recordingStore.getState, apply: recordingStore.setState });
arrangementLayoutPort.bind({
  rememberSelectedTrack: (...given) => arrangementLayoutStore.getState().setArrangementLayoutSelectedTrack(...given),
  pruneTracks: (...given) => arrangementLayoutStore.getState().pruneArrangementLayout(...given),
});
root.bind();
playbackBridgeFactory.bind((options) => new SidecarPlaybackBridge(options));
audioAnalysisServicesPort.bind({
  audioAnalysisPort: desktopAudioAnalysisPort,
  audioAnalysisSessionCache: new AudioAnalysisSessionCache(),
});

const notices: string[] = [];
const notify: PlatformAdapter["notify"] = (level, message) => void notices.push(`${level}: ${message}`);
initPlaybackEngine({ notify, isRecording: () => false });

const behaviours: Record<string, object> = viewCommandBehaviours;
bindKeyboardCommandContext({
  bindings: Object.fromEntries(COMMAND_IDS.map((id) => [id, { id, ...COMMANDS[id], ...behaviours[id] }])),
  readScope: () => ({ workspace: true, editors: true, focusTarget: shellStore.getState().workspaceFocusTarget }),
  isFlagEnabled: () => true,
  context: { notify: () => {}, navigateToProject: async () => {}, nativeEdit: async () => {} },
});

Object.assign(globalThis, {
  probe: {
    notices,
    view: getAppView,
    shell: shellStore.getState,
    selection: selectionStore.getState,
    transport: transportStore.getState,
    selectTrack,
    updateTrack,
    updateClip: applyClipUpdate,
    importAudio: (trackId: string, startBeat: number) => importAudioFileToTrack(trackId, { startBeat }),
    transportCommand: runTransportCommand,
    async open(snapshot: EngineProjectSnapshot) {
      await requireLocalProjectBridge().seedProjectStateIfAbsent(snapshot, confirmedRevision(snapshot.revision));
      sessionStore.setState({ projectId: snapshot.projectId });
      await refreshWorkingProjection(startProjectSession(snapshot.projectId), "boot");
      root.api.setState({ bootstrapStatus: "ready" });
    },
  },
});

function Studio() {
  const topHeight = shellStore(({ panelSizes }) => panelSizes.workspaceTopHeight);
  if (shellStore.use.viewMode() === "falling-notes") return <FallingNotesView />;
  return (
    <WorkspaceEditors
      workspaceTopHeight={topHeight}
      onWorkspaceResize={(height) => shellStore.getState().setPanelSize("workspaceTopHeight", height)}
      onUndo={() => undoLastChange()}
      onRedo={() => redoLastChange()}
    />
  );
}

const adapter = { notify, getAuthToken: async () => null } as unknown as PlatformAdapter;
createRoot(document.getElementById("root")!).render(
  <AgentThemeProvider
    themeId={resolveTheme(location.hash.slice(1) || "studio")}
    fontFamily="helvetica"
    chatFontSizePx={13}
    onThemeChange={() => {}}
  >
    <PlatformAdapterContext value={adapter}>
      <AuthProvider adapter={adapter} client={null}>
        <UserSettingsProvider>
          <WorkspaceContextMenuProvider>
            <main style={{ display: "flex", height: "100vh", background: "var(--agent-surface-chrome)" }}>
              <Studio />
            </main>
          </WorkspaceContextMenuProvider>
        </UserSettingsProvider>
      </AuthProvider>
    </PlatformAdapterContext>
  </AgentThemeProvider>,
);
