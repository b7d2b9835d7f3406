// The clips of a real project over the notes of one of them, to look at and to drag.
import { COMMAND_IDS, COMMANDS, resolveTheme, type ThemePreference } from "@corvane/agent";
import {
  appStorePort,
  arrangementLayoutPort,
  compositionSlice,
  compositionStore,
  getAppView,
  type ProjectListState,
  selectionSlice,
  selectionStore,
  shellSlice,
  shellStore,
  transportPort,
} from "@corvane/page/appState";
import { bindKeyboardCommandContext } from "@corvane/page/keyboard";
import { refreshWorkingProjection, requireLocalProjectBridge, startProjectSession } from "@corvane/page/project/core";
import { undoLastChange, updateTrack } from "@corvane/page/project/edit";
import { entityIntentSlice, projectionSlice } from "@corvane/page/project/read";
import { catalogSlice, initializationSlice, sessionSlice } from "@corvane/page/session";
import { composeStoreSlices, defineStoreSlice } from "@corvane/page/store";
import { AgentThemeProvider, applyStoredTheme, ThemePicker } from "@corvane/page/theme";
import { WorkspaceContextMenuProvider } from "@corvane/page/ui/menu/contextMenu";
import { bindPlaybackControls, type PlaybackControls, transportSlice, transportStore } from "@corvane/playback/host";
import { confirmedRevision, type EngineProjectSnapshot } from "@corvane/project-ops";
import { useState } from "react";
import { createRoot } from "react-dom/client";
import { midiSlice } from "../../../recording/midi/midiSlice.ts";
import { recordingSlice } from "../../../recording/recordingSlice.ts";
import { editingSlice, pianoRollLayoutSlice, readProjectionSnapshot, selectNoteIds } from "../../index.ts";
import { SHOWN_CLIP, voicePeaks } from "../song.ts";
import { ArrangementPicture } from "./ArrangementPicture.tsx";
import { layOutRoll, RollPicture, type RollPictureLayout } from "./RollPicture.tsx";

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
);
appStorePort.bind(root.api);
transportPort.bind({ read: () => transportStore.getState(), apply: (fields) => transportStore.setState(fields) });
arrangementLayoutPort.bind({ rememberSelectedTrack: () => {}, pruneTracks: () => {} });
root.bind();
composeStoreSlices(transportSlice, recordingSlice, midiSlice, editingSlice, pianoRollLayoutSlice).bind();
bindPlaybackControls({
  setPlaybackStartPosition: (beats: number | null) => transportStore.getState().setPlaybackStartPosition(beats),
} as PlaybackControls);
applyStoredTheme();
bindKeyboardCommandContext({
  bindings: Object.fromEntries(
    COMMAND_IDS.map((id) => [id, { id, ...COMMANDS[id], ...(id === "edit.undo" && { run: () => undoLastChange() }) }]),
  ),
  readScope: () => ({ workspace: true, editors: true, focusTarget: "piano-roll" }),
  isFlagEnabled: () => true,
  context: { navigateToProject: async () => {}, notify: () => {}, nativeEdit: async () => {} },
});
const view = location.search;
const LAYOUTS: Readonly<Record<string, RollPictureLayout>> = {
  "?scale": { highlightsScale: true },
  "?many": { noteZoom: 0.5, velocityLaneHeight: 80 },
  "?edit": { velocityLaneHeight: 100, hasInspector: true },
  "?panel": { velocityLaneHeight: 68 },
};
const WITH_INSPECTOR = 812 + 208;

/** Since it was asked last. */
function countDrawings(): number {
  const count = drawings;
  drawings = 0;
  return count;
}
let drawings = 0;
const { clearRect } = CanvasRenderingContext2D.prototype;
CanvasRenderingContext2D.prototype.clearRect = function (...area) {
  drawings += 1;
  clearRect.apply(this, area);
};

Object.assign(globalThis, {
  /** For measurements. */
  rollProbe: {
    clipCount: () => getAppView().entities.clips.size,
    script: () => readProjectionSnapshot().activeScript.trim().split("\n"),
    select: (count: number) =>
      selectNoteIds(
        readProjectionSnapshot()
          .notes.slice(0, count)
          .map(({ id }) => id),
      ),
    focus: () => shellStore.getState().requestPianoRollFocus(selectionStore.getState().trackId!),
    chooseInstrument: (presetId: string) => updateTrack(selectionStore.getState().trackId!, { presetId }),
    loop: () => [transportStore.getState().loopStart, transportStore.getState().loopEnd],
    movePlayhead: (playheadPosition: number) => transportStore.setState({ playheadPosition }),
    countDrawings,
    startPosition: () => transportStore.getState().playbackStartPosition,
    zoom: (displayedBars: number) => compositionStore.getState().setCompositionSettings({ displayedBars }),
  },
  async openSong(snapshot: EngineProjectSnapshot, theme: string) {
    await requireLocalProjectBridge().seedProjectStateIfAbsent(snapshot, confirmedRevision(snapshot.revision));
    await refreshWorkingProjection(startProjectSession(snapshot.projectId), "boot");
    const hasClip = snapshot.clips?.some(({ id }) => id === SHOWN_CLIP);
    if (hasClip) selectionStore.getState().switchClip(SHOWN_CLIP);
    else selectionStore.getState().switchTrack(snapshot.tracks.at(-1)!.id);
    shellStore.getState().setSelectedContextArea("piano-roll");
    layOutRoll(snapshot.projectId, LAYOUTS[view] ?? {});
    createRoot(document.getElementById("root")!).render(<SongPage firstTheme={resolveTheme(theme)} />);
  },
});

function SongPage({ firstTheme }: { firstTheme: ThemePreference }) {
  const [theme, setTheme] = useState(firstTheme);
  return (
    <AgentThemeProvider themeId={theme} fontFamily="helvetica" chatFontSizePx={13} onThemeChange={setTheme}>
      <WorkspaceContextMenuProvider>
        <main style={{ background: "var(--agent-surface-chrome)" }}>
          {view === "?many" && <RollPicture width={1400} height={800} />}
          {view === "?edit" && <RollPicture width={WITH_INSPECTOR} height={428} hasToolbar />}
          {view === "?panel" && <RollPicture width="100vw" height="calc(100vh - 32px)" hasToolbar />}
          {(view === "" || view === "?scale") && (
            <>
              <ArrangementPicture />
              <RollPicture width={812} height={348} />
              <ThemePicker />
            </>
          )}
        </main>
      </WorkspaceContextMenuProvider>
    </AgentThemeProvider>
  );
}
