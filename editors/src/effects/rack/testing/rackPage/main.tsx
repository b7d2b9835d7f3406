// The device view over a real project and a made engine, for tests in the real browser.
import "./page.css";
import { resolveTheme, type SidecarTrackDiagnostics } from "@corvane/agent";
import {
  appStorePort,
  arrangementLayoutPort,
  compositionSlice,
  getAppView,
  type ProjectListState,
  selectionSlice,
  shellSlice,
  transportPort,
} from "@corvane/page/appState";
import { refreshWorkingProjection, requireLocalProjectBridge, startProjectSession } from "@corvane/page/project/core";
import { undoLastChange } from "@corvane/page/project/edit";
import { entityIntentSlice, parameterInteractionSlice, projectionSlice, selectTrack } from "@corvane/page/project/read";
import {
  AuthProvider,
  catalogSlice,
  initializationSlice,
  type PlatformAdapter,
  sessionSlice,
} from "@corvane/page/session";
import { recordingPort, UserSettingsProvider } from "@corvane/page/settings";
import { composeStoreSlices, defineStoreSlice } from "@corvane/page/store";
import { AgentThemeProvider } from "@corvane/page/theme";
import { PlatformAdapterContext } from "@corvane/page/ui";
import type { MultiTrackPlayer, PlaybackBridge } from "@corvane/playback/bridge";
import { transportSlice, transportStore } from "@corvane/playback/host";
import { ensureSidecarAudioEngine, playbackBridgeFactory } from "@corvane/playback/player";
import { confirmedRevision, type EngineProjectSnapshot } from "@corvane/project-ops";
import type { AutomationTarget } from "@corvane/sound-catalog";
import { createRoot } from "react-dom/client";
import {
  automationRecordingSlice,
  automationTargetKey,
  setAutomationWriteEnabled,
} from "../../../../automation/index.ts";
import { drumPadGridSlice } from "../../../../instruments/index.ts";
import { midiSlice } from "../../../../recording/index.ts";
import { DeviceView } from "../../../index.ts";

declare global {
  var invokeStore: (channel: string, ...args: unknown[]) => Promise<unknown>;
}

globalThis.corvaneDesktop = {
  audioSidecar: { onEvent: () => () => {} },
  localProject: { invoke: (...call: [string]) => globalThis.invokeStore(...call), on: () => () => {} },
} as never;

const { slice: projectListSlice } = defineStoreSlice<ProjectListState>("projectList", () => ({ projects: [] }));
const root = composeStoreSlices(
  ...[sessionSlice, initializationSlice, catalogSlice, shellSlice, compositionSlice, selectionSlice],
  ...[projectListSlice, projectionSlice, entityIntentSlice, parameterInteractionSlice],
  ...[transportSlice, automationRecordingSlice, midiSlice, drumPadGridSlice],
);
appStorePort.bind(root.api);
transportPort.bind({ read: () => transportStore.getState(), apply: (change) => transportStore.setState(change) });
recordingPort.bind({ read: () => ({}) as never, apply: () => {} });
arrangementLayoutPort.bind({ rememberSelectedTrack: () => {}, pruneTracks: () => {} });
root.bind();

let sound: SidecarTrackDiagnostics | undefined;
const bridge = {
  isDisposed: () => false,
  initialize: async () => true,
  waitForProcessorRunning: async () => true,
  isLivePlaybackEngineReady: () => true,
  attachToPlayer: () => {},
  getRoutingForTrack: () => ({ engineTrackId: 7 }),
  getDiagnostics: () => ({ tracks: sound ? [sound] : [] }),
  sendCommands: () => {},
} as unknown as PlaybackBridge;
playbackBridgeFactory.bind(() => bridge);

Object.assign(globalThis, {
  probe: {
    selectTrack,
    undo: undoLastChange,
    writeAutomation: (target: AutomationTarget) =>
      setAutomationWriteEnabled(automationTargetKey(target, { deviceKind: "synth" }), true),
    transport: transportStore,
    setSound(next: SidecarTrackDiagnostics | undefined) {
      sound = next;
    },
    effects: (trackId: string) => getAppView().entities.tracks.get(trackId)?.effects,
    async open(snapshot: EngineProjectSnapshot) {
      await requireLocalProjectBridge().seedProjectStateIfAbsent(snapshot, confirmedRevision(snapshot.revision));
      await refreshWorkingProjection(startProjectSession(snapshot.projectId), "boot");
    },
  },
});

await ensureSidecarAudioEngine({ isPlaying: false, attachBridge: () => {} } as unknown as MultiTrackPlayer);
const adapter = { notify: () => {} } as unknown as PlatformAdapter;
createRoot(document.getElementById("root")!).render(
  <AgentThemeProvider
    themeId={resolveTheme(location.hash.slice(1) || "studio")}
    fontFamily="helvetica"
    chatFontSizePx={13}
    onThemeChange={() => {}}
  >
    <PlatformAdapterContext value={adapter}>
      <AuthProvider adapter={adapter} client={undefined}>
        <UserSettingsProvider>
          <main>
            <DeviceView />
          </main>
        </UserSettingsProvider>
      </AuthProvider>
    </PlatformAdapterContext>
  </AgentThemeProvider>,
);
