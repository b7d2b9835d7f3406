// A track's instrument as its header and its device show it, over a real project, for tests in the real browser.
import "./page.css";
import { resolveTheme } from "@corvane/agent";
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
import { refreshWorkingProjection, requireLocalProjectBridge, startProjectSession } from "@corvane/page/project/core";
import { undoLastChange } from "@corvane/page/project/edit";
import {
  entityIntentSlice,
  parameterInteractionSlice,
  projectionSlice,
  selectTrack,
  useProjectView,
} from "@corvane/page/project/read";
import { catalogSlice, initializationSlice, type PlatformAdapter, sessionSlice } from "@corvane/page/session";
import { composeStoreSlices, defineStoreSlice } from "@corvane/page/store";
import { AgentThemeProvider, trackStyle } from "@corvane/page/theme";
import { PlatformAdapterContext } from "@corvane/page/ui";
import type { MultiTrackPlayer, PlaybackBridge } from "@corvane/playback/bridge";
import { bindPlaybackControls, transportSlice, transportStore } from "@corvane/playback/host";
import { instrumentInstallService } from "@corvane/playback/library";
import { ensureSidecarAudioEngine, playbackBridgeFactory } from "@corvane/playback/player";
import { confirmedRevision, type EngineProjectSnapshot } from "@corvane/project-ops";
import { DEFAULT_SYNTH_PATCH, normalizeTrackInstrumentSource } from "@corvane/sound-catalog";
import { useState } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { beginSoundChoice, dispatchDriverDrop } from "../../../media/index.ts";
import { midiSlice, midiStore, recordingSlice } from "../../../recording/index.ts";
import * as room from "../../index.ts";

declare global {
  var invokeStudio: (channel: string, ...args: unknown[]) => Promise<unknown>;
  var probe: object;
}

const { InstrumentSelector, persistDeviceEdit } = room;

const presetChannel =
  (name: string) =>
  (...args: unknown[]) =>
    globalThis.invokeStudio(`userPresets/${name}`, ...args);
const presetMethods = ["list", "get", "save", "overwrite", "rename", "duplicate", "delete", "materializeForProject"];

const released: object[] = [];
globalThis.corvaneDesktop = {
  audioSidecar: { onEvent: () => () => {} },
  audioImport: {
    pickAndImport: (input: object) => globalThis.invokeStudio("audio-import/pick-and-import", input),
    readPeakCache: (input: object) => globalThis.invokeStudio("audio-import/read-peak-cache", input),
    scheduleUnreferencedAssetGc(input: object) {
      released.push(input);
      return globalThis.invokeStudio("audio-import/schedule-unreferenced-asset-gc", input);
    },
  },
  fileBrowser: {
    invoke: (...call: [string]) => globalThis.invokeStudio(...call),
    on: () => () => {},
    getPathForFile: () => "",
  },
  localProject: { invoke: (...call: [string]) => globalThis.invokeStudio(...call), on: () => () => {} },
  userPresets: Object.fromEntries(presetMethods.map((name) => [name, presetChannel(name)])),
} as never;

const { slice: projectListSlice } = defineStoreSlice<ProjectListState>("projectList", () => ({ projects: [] }));
const root = composeStoreSlices(
  ...[sessionSlice, initializationSlice, catalogSlice, shellSlice, compositionSlice, selectionSlice],
  ...[projectListSlice, projectionSlice, entityIntentSlice, parameterInteractionSlice],
  ...[transportSlice, midiSlice, recordingSlice, room.drumPadGridSlice],
);
appStorePort.bind(root.api);
transportPort.bind({
  read: () => ({ tempo: 120, loopStart: 0, loopEnd: 16, isLooping: false, masterVolumeDb: 0 }),
  apply: () => {},
});
arrangementLayoutPort.bind({ rememberSelectedTrack: () => {}, pruneTracks: () => {} });
root.bind();

/** What the engine tells of the modulation of its seventh track, and what it was told. */
const engine = { synthModulation: undefined as object | undefined, commands: [] as unknown[] };
const bridge = {
  isDisposed: () => false,
  initialize: async () => true,
  waitForProcessorRunning: async () => true,
  isLivePlaybackEngineReady: () => true,
  attachToPlayer: () => {},
  getRoutingForTrack: () => ({ engineTrackId: 7 }),
  getDiagnostics: () => engine,
  sendCommands: (commands: readonly unknown[]) => void engine.commands.push(...commands),
} as unknown as PlaybackBridge;
playbackBridgeFactory.bind(() => bridge);

const notices: string[] = [];
const auditions: unknown[] = [];
const played =
  (name: string) =>
  (...call: unknown[]) =>
    void auditions.push([name, ...call]);
bindPlaybackControls({
  auditionPreset: async (...call: unknown[]) => void auditions.push(call),
  noteOn: played("on"),
  noteOff: played("off"),
  togglePlay: played("toggle"),
} as never);

Object.assign(globalThis, {
  probe: {
    room,
    engine,
    startEngine: () =>
      ensureSidecarAudioEngine({ isPlaying: false, attachBridge: () => {} } as unknown as MultiTrackPlayer),
    notices,
    auditions,
    released,
    beginSoundChoice,
    undo: undoLastChange,
    install: (instrumentId: string) => instrumentInstallService.install(instrumentId),
    selectTrack,
    transport: transportStore,
    midi: midiStore,
    drop: (paths: string[], testid: string, hover = false) =>
      dispatchDriverDrop({ paths, target: { kind: "testid", testid }, mod: false, hover }, document),
    patch: DEFAULT_SYNTH_PATCH,
    track: () => getAppView().entities.tracks.values().next().value,
    desktopPage: () => shellStore.getState().activeDesktopPage,
    async open(snapshot: EngineProjectSnapshot) {
      await requireLocalProjectBridge().seedProjectStateIfAbsent(snapshot, confirmedRevision(snapshot.revision));
      await refreshWorkingProjection(startProjectSession(snapshot.projectId), "boot");
    },
  },
});

const recorder = {
  onPunchOut: played("punch"),
  onGestureStart: played("start"),
  onGestureMove: played("move"),
  onGestureEnd: played("end"),
  onPassValue: played("pass"),
};

function InstrumentsPage() {
  const project = useProjectView();
  const [automation, setAutomation] = useState<room.BindInstrumentAutomation>();
  Object.assign(globalThis.probe, {
    automate: (binding: Partial<room.InstrumentParameterAutomation>) =>
      flushSync(() =>
        setAutomation(() => (_: string, displayValue: number) => ({ displayValue, ...recorder, ...binding }) as never),
      ),
  });
  const track = project.tracks.get(project.trackOrder[0] ?? "");
  if (!track) return <main />;
  const change: room.ChangeSound = (choice) => persistDeviceEdit(track.id, choice);
  const deviceKind = track.deviceKind ?? "synth";
  const device = {
    trackId: track.id,
    selectedPresetId: track.presetId ?? "",
    instrumentSource: normalizeTrackInstrumentSource(track.instrumentSource),
    onSoundChange: change,
  };
  return (
    <main style={trackStyle(3)}>
      <section aria-label="Track" style={{ width: 130 }}>
        <InstrumentSelector
          compact
          trackId={track.id}
          trackDeviceKind={deviceKind}
          selectedInstrument={track.presetId || track.instrumentId}
          onInstrumentChange={change}
        />
      </section>
      <section aria-label="Device">
        <room.TrackDeviceEditProvider trackId={track.id}>
          <room.InstrumentSourcePanel {...device} deviceKind={deviceKind} instrumentAutomation={automation} />
        </room.TrackDeviceEditProvider>
      </section>
      <room.MissingProjectSamplersPrompt />
    </main>
  );
}

const adapter = { notify: (_: string, message: string) => notices.push(message) } as unknown as PlatformAdapter;

createRoot(document.getElementById("root")!).render(
  <AgentThemeProvider
    themeId={resolveTheme(location.hash.slice(1) || "studio")}
    fontFamily="helvetica"
    chatFontSizePx={13}
    onThemeChange={() => {}}
  >
    <PlatformAdapterContext value={adapter}>
      <InstrumentsPage />
    </PlatformAdapterContext>
  </AgentThemeProvider>,
);
