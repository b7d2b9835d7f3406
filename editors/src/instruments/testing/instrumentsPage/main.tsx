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
  useProjectView,
} from "@corvane/page/project/read";
import { catalogSlice, initializationSlice, type PlatformAdapter, sessionSlice } from "@corvane/page/session";
import { composeStoreSlices, defineStoreSlice } from "@corvane/page/store";
import { AgentThemeProvider, trackStyle } from "@corvane/page/theme";
import { PlatformAdapterContext, WaveformIcon } from "@corvane/page/ui";
import { bindPlaybackControls } from "@corvane/playback/host";
import { confirmedRevision, type EngineProjectSnapshot } from "@corvane/project-ops";
import { DEFAULT_SYNTH_PATCH, normalizeTrackInstrumentSource } from "@corvane/sound-catalog";
import { useState } from "react";
import { createRoot } from "react-dom/client";
import * as room from "../../index.ts";

declare global {
  var invokeStore: (channel: string, ...args: unknown[]) => Promise<unknown>;
}

const { InstrumentSelector, persistDeviceEdit, SynthPanelHeader } = room;

const presetChannel =
  (name: string) =>
  (...args: unknown[]) =>
    globalThis.invokeStore(`userPresets/${name}`, ...args);
const presetMethods = ["list", "get", "save", "overwrite", "rename", "duplicate", "delete", "materializeForProject"];

globalThis.corvaneDesktop = {
  localProject: { invoke: (...call: [string]) => globalThis.invokeStore(...call), on: () => () => {} },
  userPresets: Object.fromEntries(presetMethods.map((name) => [name, presetChannel(name)])),
} as never;

const { slice: projectListSlice } = defineStoreSlice<ProjectListState>("projectList", () => ({ projects: [] }));
const root = composeStoreSlices(
  ...[sessionSlice, initializationSlice, catalogSlice, shellSlice, compositionSlice, selectionSlice],
  ...[projectListSlice, projectionSlice, entityIntentSlice, parameterInteractionSlice],
);
appStorePort.bind(root.api);
transportPort.bind({
  read: () => ({ tempo: 120, loopStart: 0, loopEnd: 16, isLooping: false, masterVolumeDb: 0 }),
  apply: () => {},
});
arrangementLayoutPort.bind({ rememberSelectedTrack: () => {}, pruneTracks: () => {} });
root.bind();

const notices: string[] = [];
const auditions: unknown[] = [];
bindPlaybackControls({ auditionPreset: async (...call: unknown[]) => void auditions.push(call) } as never);

Object.assign(globalThis, {
  probe: {
    room,
    notices,
    auditions,
    undo: undoLastChange,
    patch: DEFAULT_SYNTH_PATCH,
    track: () => getAppView().entities.tracks.values().next().value,
    desktopPage: () => shellStore.getState().activeDesktopPage,
    async open(snapshot: EngineProjectSnapshot) {
      await requireLocalProjectBridge().seedProjectStateIfAbsent(snapshot, confirmedRevision(snapshot.revision));
      await refreshWorkingProjection(startProjectSession(snapshot.projectId), "boot");
    },
  },
});

function InstrumentsPage() {
  const project = useProjectView();
  const [section, setSection] = useState<room.SynthSection>("voice");
  const track = project.tracks.get(project.trackOrder[0] ?? "");
  if (!track) return <main />;
  const change = (choice: room.SoundChoice) => persistDeviceEdit(track.id, choice);
  return (
    <main style={trackStyle(3)}>
      <section aria-label="Track" style={{ width: 130 }}>
        <InstrumentSelector
          compact
          trackId={track.id}
          trackDeviceKind={track.deviceKind ?? "synth"}
          selectedInstrument={track.presetId || track.instrumentId}
          onInstrumentChange={change}
        />
      </section>
      {(track.deviceKind ?? "synth") === "synth" && (
        <section aria-label="Device">
          <SynthPanelHeader
            trackId={track.id}
            presetId={track.presetId ?? "Sine Wave"}
            instrumentSource={normalizeTrackInstrumentSource(track.instrumentSource)}
            icon={<WaveformIcon waveform="triangle" />}
            section={section}
            onSectionChange={setSection}
            hasModulation
            onSoundChange={change}
          />
        </section>
      )}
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
