// The mixer over a real project, with levels and a clock that the test sets, for tests in the real browser.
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
  transportPort,
} from "@corvane/page/appState";
import { refreshWorkingProjection, requireLocalProjectBridge, startProjectSession } from "@corvane/page/project/core";
import { setTrackAutomationMode, undoLastChange } from "@corvane/page/project/edit";
import {
  entityIntentSlice,
  parameterInteractionSlice,
  projectionSlice,
  useProjectTracks,
} from "@corvane/page/project/read";
import { catalogSlice, initializationSlice, type PlatformAdapter, sessionSlice } from "@corvane/page/session";
import { composeStoreSlices, defineStoreSlice } from "@corvane/page/store";
import { AgentThemeProvider, trackStyle } from "@corvane/page/theme";
import { PlatformAdapterContext } from "@corvane/page/ui";
import { bindPlayheadClock, transportSlice, transportStore } from "@corvane/playback/host";
import { session as engine } from "@corvane/playback/player/testing";
import { confirmedRevision, type EngineProjectSnapshot, type ProjectOperation } from "@corvane/project-ops";
import { useEffect } from "react";
import { createRoot } from "react-dom/client";
import {
  automationRecordingSlice,
  finishAutomationRecording,
  setAutomationWriteEnabled,
  submitAutomationOps,
  useAutomationTransportRecorder,
} from "../../../automation/index.ts";
import {
  type AutomatedRackControl,
  useRackAutomationBinding,
} from "../../../effects/automationBinding/useRackAutomationBinding.ts";
import {
  MasterVolumeControl,
  MetersInLine,
  MixSection,
  PanSlider,
  TrackOutputMeter,
  useTrackMixer,
  VolumeSlider,
} from "../../index.ts";

declare global {
  var invokeStore: (channel: string, ...args: unknown[]) => Promise<unknown>;
}

globalThis.corvaneDesktop = {
  localProject: { invoke: (...call: [string]) => globalThis.invokeStore(...call), on: () => () => {} },
} as never;

const { slice: projectListSlice } = defineStoreSlice<ProjectListState>("projectList", () => ({ projects: [] }));
const root = composeStoreSlices(
  ...[sessionSlice, initializationSlice, catalogSlice, shellSlice, compositionSlice, selectionSlice],
  ...[projectListSlice, projectionSlice, entityIntentSlice, parameterInteractionSlice],
  ...[transportSlice, automationRecordingSlice],
);
appStorePort.bind(root.api);
transportPort.bind({ read: () => transportStore.getState(), apply: (change) => transportStore.setState(change) });
arrangementLayoutPort.bind({ rememberSelectedTrack: () => {}, pruneTracks: () => {} });
root.bind();

let beat = 0;
bindPlayheadClock({ getCurrentTime: () => beat });

/** Linear, by the place of the track. */
let levelOf: (index: number) => number = () => 0;
const trackIds = () => getAppView().lists.tracksByProject.get(getAppView().projectId) ?? [];
engine.bridge = {
  getRoutingForTrack: (trackId: string) => ({ engineTrackId: trackIds().indexOf(trackId) }),
  getDiagnostics: () => ({
    tracks: trackIds().map((_, trackId) => ({ trackId, peak: levelOf(trackId), rms: levelOf(trackId) * 0.6 })),
    peakOutput: levelOf(0),
    rmsOutput: levelOf(0) * 0.6,
  }),
} as never;

const notices: string[] = [];
const changes: number[] = [];

Object.assign(globalThis, {
  probe: {
    notices,
    changes,
    cutoff: () => filterCutoff,
    undo: undoLastChange,
    view: () => {
      const { entities } = getAppView();
      return {
        tracks: trackIds().map((id) => entities.tracks.get(id)),
        lanes: [...entities.automationLanes.values()],
        masterVolumeDb: transportStore.getState().masterVolumeDb,
      };
    },
    submit: (...ops: ProjectOperation[]) => submitAutomationOps(getAppView().projectId, ops),
    setMode: setTrackAutomationMode,
    setWrite: setAutomationWriteEnabled,
    finish: finishAutomationRecording,
    setLevels: (level: typeof levelOf) => {
      levelOf = level;
    },
    /** As the player does: the clock first, then the state. */
    at(next: number) {
      beat = next;
      transportStore.setState({ playheadPosition: next });
    },
    play: () => transportStore.setState({ isPlaying: true }),
    /** The playhead is back at the start by the time that everybody hears of it. */
    stop() {
      beat = 0;
      transportStore.setState({ isPlaying: false, playheadPosition: 0 });
    },
    loop: (loopStart: number, loopEnd: number) => transportStore.setState({ isLooping: true, loopStart, loopEnd }),
    async open(snapshot: EngineProjectSnapshot) {
      await requireLocalProjectBridge().seedProjectStateIfAbsent(snapshot, confirmedRevision(snapshot.revision));
      await refreshWorkingProjection(startProjectSession(snapshot.projectId), "boot");
    },
  },
});

function HeaderControls({ trackId }: { trackId: string }) {
  const mixer = useTrackMixer(trackId);
  return (
    <>
      <VolumeSlider
        {...mixer.volumeGesture}
        value={mixer.displayVolume}
        ariaLabel="Header volume"
        variant="header"
        automationPresence={mixer.volumePresence}
        onReenableAutomation={mixer.reenableVolumeAutomation}
      />
      <PanSlider {...mixer.panGesture} value={mixer.displayPan} ariaLabel="Header pan" variant="header" />
      <TrackOutputMeter trackId={trackId} color="red" compact />
    </>
  );
}

const RACK = ["filter"] as const;
let filterCutoff: AutomatedRackControl;

/** One control of the first track's rack, which the test moves by hand. */
function RackProbe({ trackId }: { trackId: string }) {
  const rack = useRackAutomationBinding(trackId, RACK, "synth");
  const onChange = (position: number) => void changes.push(position);
  const control = { label: "Cutoff", value: 0.5, valueLabel: "", onChange };
  useEffect(() => {
    filterCutoff = rack.bindAutomatableControl("filter", "cutoffHz", 632, control);
  });
  return null;
}

function MixerPage() {
  useAutomationTransportRecorder();
  const [track] = useProjectTracks();
  return (
    <main>
      <header style={trackStyle(track?.colorIndex ?? 0)}>
        {track && (
          <MetersInLine line="down" order={null}>
            <HeaderControls trackId={track.id} />
          </MetersInLine>
        )}
        {track && <RackProbe trackId={track.id} />}
        <MasterVolumeControl />
      </header>
      <MixSection />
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
      <MixerPage />
    </PlatformAdapterContext>
  </AgentThemeProvider>,
);
