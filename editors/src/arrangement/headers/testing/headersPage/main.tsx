// The arrangement with its track headers and its commands, over a real project.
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
  shellStore,
  transportPort,
} from "@corvane/page/appState";
import { modelPresetsSlice } from "@corvane/page/models";
import { refreshWorkingProjection, requireLocalProjectBridge, startProjectSession } from "@corvane/page/project/core";
import { entityIntentSlice, parameterInteractionSlice, projectionSlice } from "@corvane/page/project/read";
import {
  AuthProvider,
  catalogSlice,
  initializationSlice,
  type PlatformAdapter,
  sessionSlice,
} from "@corvane/page/session";
import { recordingPort, UserSettingsProvider } from "@corvane/page/settings";
import { composeStoreSlices, defineStoreSlice } from "@corvane/page/store";
import { AgentThemeProvider, applyStoredTheme } from "@corvane/page/theme";
import { PlatformAdapterContext, renamePromptHost } from "@corvane/page/ui";
import { WorkspaceContextMenuProvider } from "@corvane/page/ui/menu/contextMenu";
import { transportSlice, transportStore } from "@corvane/playback/host";
import { confirmedRevision, type EngineProjectSnapshot } from "@corvane/project-ops";
import { createRoot } from "react-dom/client";
import { automationRecordingSlice, automationRecordingStore } from "../../../../automation/index.ts";
import { editingSlice, pianoRollLayoutSlice } from "../../../../pianoRoll/index.ts";
import { voicePeaks } from "../../../../pianoRoll/testing/song.ts";
import { recordingSlice, recordingStore } from "../../../../recording/recordingSlice.ts";
import { useArrangementCommands } from "../../../commands/useArrangementCommands.tsx";
import {
  type ArrangementParts,
  ArrangementView,
  arrangementLayoutSlice,
  arrangementLayoutStore,
  arrangementSlice,
  arrangementStore,
} from "../../../index.ts";
import { TrackHeaderRow } from "../../TrackHeaderRow.tsx";

declare global {
  var midiDragAnswer: { success: boolean; filePath?: string; error?: string };
  var invokeStore: (channel: string, ...args: unknown[]) => Promise<unknown>;
}

globalThis.corvaneDesktop = {
  dragMidiFileSync(fileName: string, bytes: Uint8Array) {
    dragged.push(`${fileName} ${bytes.length > 60}`);
    return globalThis.midiDragAnswer;
  },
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
  automationRecordingSlice,
  parameterInteractionSlice,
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

const parts: ArrangementParts = { useCommands: useArrangementCommands, TrackHeaderRow };
const dragged: string[] = [];
/** The name that the next question for one gets. */
let nextName = "";
renamePromptHost.bind({
  async request({ validate }) {
    const problem = validate?.(nextName);
    if (problem) notices.push(problem);
    return problem ? null : nextName;
  },
});

Object.assign(globalThis, {
  headersProbe: {
    notices,
    dragged,
    answerRename: (name: string) => {
      nextName = name;
    },
    view: getAppView,
    selection: selectionStore,
    shell: shellStore,
    transport: transportStore,
    arrangement: arrangementStore,
    layouts: arrangementLayoutStore,
    writing: automationRecordingStore,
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
              <WorkspaceContextMenuProvider>
                <main style={{ display: "flex", height: "100%" }}>
                  <ArrangementView parts={parts} />
                </main>
              </WorkspaceContextMenuProvider>
            </UserSettingsProvider>
          </AuthProvider>
        </PlatformAdapterContext>
      </AgentThemeProvider>,
    );
  },
});
