// The arrangement over a real project. Its headers and commands are built elsewhere; here they are only names.
import { resolveTheme } from "@corvane/agent";
import {
  appStorePort,
  arrangementLayoutPort,
  compositionSlice,
  getAppView,
  type ProjectListState,
  selectionSlice,
  selectionStore,
  shellSlice,
  transportPort,
} from "@corvane/page/appState";
import { modelPresetsSlice } from "@corvane/page/models";
import { refreshWorkingProjection, requireLocalProjectBridge, startProjectSession } from "@corvane/page/project/core";
import { createMidiTrack } from "@corvane/page/project/edit";
import { entityIntentSlice, projectionSlice } from "@corvane/page/project/read";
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
import { AgentThemeProvider, applyStoredTheme } from "@corvane/page/theme";
import { PlatformAdapterContext } from "@corvane/page/ui";
import { transportSlice, transportStore } from "@corvane/playback/host";
import { confirmedRevision, type EngineProjectSnapshot } from "@corvane/project-ops";
import { createRoot } from "react-dom/client";
import { editingSlice, pianoRollLayoutSlice } from "../../../pianoRoll/index.ts";
import { voicePeaks } from "../../../pianoRoll/testing/song.ts";
import { recordingSlice, recordingStore } from "../../../recording/recordingSlice.ts";
import {
  type ArrangementParts,
  ArrangementRowFrame,
  ArrangementView,
  arrangementLayoutSlice,
  arrangementLayoutStore,
  arrangementSlice,
  arrangementStore,
} from "../../index.ts";

declare global {
  var invokeStore: (channel: string, ...args: unknown[]) => Promise<unknown>;
}

globalThis.corvaneDesktop = {
  localProject: { invoke: (...call: [string]) => globalThis.invokeStore(...call), on: () => () => {} },
  audioImport: { readPeakCache: async () => ({ ok: true, entry: voicePeaks() }) },
} as never;

const { slice: projectListSlice } = defineStoreSlice<ProjectListState>("projectList", () => ({ projects: [] }));
const root = composeStoreSlices(
  sessionSlice,
  initializationSlice,
  catalogSlice,
  shellSlice,
  compositionSlice,
  selectionSlice,
  projectListSlice,
  projectionSlice,
  entityIntentSlice,
  transportSlice,
  recordingSlice,
  editingSlice,
  arrangementSlice,
  arrangementLayoutSlice,
  pianoRollLayoutSlice,
  modelPresetsSlice,
);
appStorePort.bind(root.api);
transportPort.bind({ read: transportStore.getState, apply: transportStore.setState });
arrangementLayoutPort.bind({
  rememberSelectedTrack: (...given) => arrangementLayoutStore.getState().setArrangementLayoutSelectedTrack(...given),
  pruneTracks: (...given) => arrangementLayoutStore.getState().pruneArrangementLayout(...given),
});
recordingPort.bind({ read: recordingStore.getState, apply: recordingStore.setState });
root.bind();
applyStoredTheme();

const notices: string[] = [];
const adapter = {
  notify: (_level: string, message: string) => notices.push(message),
  getAuthToken: async () => null,
} as unknown as PlatformAdapter;

const parts: ArrangementParts = {
  useCommands: () => ({
    toolbar: null,
    dialog: null,
    emptyState: () => <p>Start arranging</p>,
    handleArrangementContextMenu: (event) => event.preventDefault(),
    handleTracksContextMenu: (event) => event.preventDefault(),
  }),
  TrackHeaderRow: ({ track, row, ...props }) => (
    <ArrangementRowFrame
      {...props}
      trackId={track.id}
      trackName={track.name}
      top={row.top}
      height={row.height}
      resizeLayer="header"
    >
      <button type="button" className="btn quiet">
        {track.name}
      </button>
    </ArrangementRowFrame>
  ),
};

Object.assign(globalThis, {
  arrangementProbe: {
    notices,
    view: getAppView,
    selection: selectionStore,
    transport: transportStore,
    recording: recordingStore,
    arrangement: arrangementStore,
    layouts: arrangementLayoutStore,
    session: sessionStore,
    createTrack: createMidiTrack,
  },
  async openSong(snapshot: EngineProjectSnapshot, theme: string) {
    await requireLocalProjectBridge().seedProjectStateIfAbsent(snapshot, confirmedRevision(snapshot.revision));
    await refreshWorkingProjection(startProjectSession(snapshot.projectId), "boot");
    createRoot(document.getElementById("root")!).render(
      <AgentThemeProvider
        themeId={resolveTheme(theme)}
        fontFamily="helvetica"
        chatFontSizePx={13}
        onThemeChange={() => {}}
      >
        <PlatformAdapterContext value={adapter}>
          <AuthProvider adapter={adapter} client={null}>
            <UserSettingsProvider>
              <main style={{ display: "flex", height: "100%" }}>
                <ArrangementView parts={parts} />
              </main>
            </UserSettingsProvider>
          </AuthProvider>
        </PlatformAdapterContext>
      </AgentThemeProvider>,
    );
  },
});
