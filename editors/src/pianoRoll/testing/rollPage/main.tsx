// The clips of a real project over the notes of one of them, to look at and to drag.
import { COMMAND_IDS, COMMANDS, resolveTheme, type ThemePreference } from "@corvane/agent";
import {
  appStorePort,
  arrangementLayoutPort,
  compositionSlice,
  type ProjectListState,
  selectionSlice,
  selectionStore,
  shellSlice,
  transportPort,
} from "@corvane/page/appState";
import { bindKeyboardCommandContext } from "@corvane/page/keyboard";
import { refreshWorkingProjection, requireLocalProjectBridge, startProjectSession } from "@corvane/page/project/core";
import { undoLastChange } from "@corvane/page/project/edit";
import { entityIntentSlice, projectionSlice } from "@corvane/page/project/read";
import { catalogSlice, initializationSlice, sessionSlice } from "@corvane/page/session";
import { composeStoreSlices, defineStoreSlice } from "@corvane/page/store";
import { AgentThemeProvider, applyStoredTheme, ThemePicker } from "@corvane/page/theme";
import { transportSlice } from "@corvane/playback/host";
import { confirmedRevision, type EngineProjectSnapshot } from "@corvane/project-ops";
import { useState } from "react";
import { createRoot } from "react-dom/client";
import { recordingSlice } from "../../../recording/recordingSlice.ts";
import {
  editingSlice,
  editingStore,
  pianoRollLayoutSlice,
  readProjectionSnapshot,
  selectNoteIds,
} from "../../index.ts";
import { SHOWN_CLIP, voicePeaks } from "../song.ts";
import { ArrangementPicture } from "./ArrangementPicture.tsx";
import { RollPicture } from "./RollPicture.tsx";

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
const transport = { tempo: 120, loopStart: 0, loopEnd: 16, isLooping: false, masterVolumeDb: 0 };
transportPort.bind({ read: () => transport, apply: () => {} });
arrangementLayoutPort.bind({ rememberSelectedTrack: () => {}, pruneTracks: () => {} });
root.bind();
composeStoreSlices(transportSlice, recordingSlice, editingSlice, pianoRollLayoutSlice).bind();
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

Object.assign(globalThis, {
  /** For measurements. */
  rollProbe: {
    script: () => readProjectionSnapshot().activeScript.trim().split("\n"),
    select: (count: number) =>
      selectNoteIds(
        readProjectionSnapshot()
          .notes.slice(0, count)
          .map(({ id }) => id),
      ),
    redraw: (pass: number) => editingStore.getState().setEphemeralTransforms({ velocities: new Map([["", pass]]) }),
  },
  async openSong(snapshot: EngineProjectSnapshot, theme: string) {
    await requireLocalProjectBridge().seedProjectStateIfAbsent(snapshot, confirmedRevision(snapshot.revision));
    await refreshWorkingProjection(startProjectSession(snapshot.projectId), "boot");
    selectionStore.getState().switchClip(SHOWN_CLIP);
    createRoot(document.getElementById("root")!).render(<SongPage firstTheme={resolveTheme(theme)} />);
  },
});

function SongPage({ firstTheme }: { firstTheme: ThemePreference }) {
  const [theme, setTheme] = useState(firstTheme);
  return (
    <AgentThemeProvider themeId={theme} fontFamily="helvetica" chatFontSizePx={13} onThemeChange={setTheme}>
      <main style={{ background: "var(--agent-surface-chrome)" }}>
        {view === "?many" && <RollPicture width={1400} height={720} rowHeight={8} scrollY={0} />}
        {view === "?edit" && (
          <RollPicture width={812} height={428} rowHeight={12} scrollY={240} velocityLaneHeight={100} />
        )}
        {view !== "?many" && view !== "?edit" && (
          <>
            <ArrangementPicture />
            <RollPicture width={812} height={328} rowHeight={12} scrollY={240} />
            <ThemePicker />
          </>
        )}
      </main>
    </AgentThemeProvider>
  );
}
