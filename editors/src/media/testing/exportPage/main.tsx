// The export button over a real project, the real audio host and encoder, for tests in the real browser.

import { type CommandContext, type NoticeAction, resolveTheme } from "@corvane/agent";
import * as edges from "@corvane/agent/channels";
import { createDesktopBridge } from "@corvane/bridge";
import {
  appStorePort,
  arrangementLayoutPort,
  compositionSlice,
  getAppView,
  type ProjectListState,
  selectionSlice,
  shellSlice,
  shellStore,
  transportPort,
} from "@corvane/page/appState";
import { modelPresetsSlice } from "@corvane/page/models";
import { refreshWorkingProjection, requireLocalProjectBridge, startProjectSession } from "@corvane/page/project/core";
import { createMidiTrack, setTrackAutomationMode } from "@corvane/page/project/edit";
import { entityIntentSlice, parameterInteractionSlice, projectionSlice } from "@corvane/page/project/read";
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
import { SidecarPlaybackBridge } from "@corvane/playback/bridge";
import { transportSlice, transportStore } from "@corvane/playback/host";
import { playbackBridgeFactory } from "@corvane/playback/player";
import { confirmedRevision, type EngineProjectSnapshot } from "@corvane/project-ops";
import { createRoot } from "react-dom/client";
import { automationRecordingSlice, followTransportForRecording } from "../../../automation/index.ts";
import { recordingSlice } from "../../../recording/index.ts";
import { initPlaybackEngine, runTransportCommand } from "../../../transport/index.ts";
import {
  ExportMenu,
  exportCommands,
  exportTrackMidi,
  importAudioFileToTrack,
  notifyExportResult,
  runTrackBounceExport,
} from "../../index.ts";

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
globalThis.corvaneDesktop = createDesktopBridge(road, edges, {
  platform: "linux",
  featureFlagsOverride: "",
  addresses: {} as never,
});

const { slice: projectListSlice } = defineStoreSlice<ProjectListState>("projectList", () => ({ projects: [] }));
const root = composeStoreSlices(
  ...[sessionSlice, initializationSlice, catalogSlice, shellSlice, compositionSlice, selectionSlice],
  ...[projectListSlice, projectionSlice, entityIntentSlice, parameterInteractionSlice, modelPresetsSlice],
  ...[transportSlice, automationRecordingSlice, recordingSlice],
);
appStorePort.bind(root.api);
transportPort.bind({ read: () => transportStore.getState(), apply: (change) => transportStore.setState(change) });
recordingPort.bind({ read: () => ({}) as never, apply: () => {} });
arrangementLayoutPort.bind({ rememberSelectedTrack: () => {}, pruneTracks: () => {} });
root.bind();
playbackBridgeFactory.bind((options) => new SidecarPlaybackBridge(options));

const notices: string[] = [];
let latestAction: NoticeAction | undefined;
const notify: PlatformAdapter["notify"] = (level, message, action) => {
  notices.push(`${level}: ${message}`);
  latestAction = action;
};
initPlaybackEngine({ notify, isRecording: () => false });
followTransportForRecording();

Object.assign(globalThis, {
  probe: {
    notices,
    takeOffer: () => latestAction?.run(),
    transport: () => transportStore.getState(),
    importAudio: (trackId: string) => importAudioFileToTrack(trackId, { startBeat: 2 }),
    setAutomationMode: setTrackAutomationMode,
    createMidiTrack: () => createMidiTrack(),
    play: () => runTransportCommand({ action: "play" }),
    requestFormat: () => shellStore.getState().requestExportFormat(),
    run: (id: keyof typeof exportCommands) => exportCommands[id].run!({ notify } as unknown as CommandContext),
    bounce: async (trackId: string) =>
      notifyExportResult(notify, await runTrackBounceExport(trackId), "Bounce exported to"),
    trackMidi: (trackId: string) => exportTrackMidi({ state: getAppView(), trackId }),
    async open(snapshot: EngineProjectSnapshot) {
      await requireLocalProjectBridge().seedProjectStateIfAbsent(snapshot, confirmedRevision(snapshot.revision));
      sessionStore.setState({ projectId: snapshot.projectId });
      await refreshWorkingProjection(startProjectSession(snapshot.projectId), "boot");
      root.api.setState({ bootstrapStatus: "ready" });
    },
  },
});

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
          <main style={{ display: "flex", justifyContent: "end", width: 480, padding: 8 }}>
            <ExportMenu />
          </main>
        </UserSettingsProvider>
      </AuthProvider>
    </PlatformAdapterContext>
  </AgentThemeProvider>,
);
