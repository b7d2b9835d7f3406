// The arrangement's lanes over the editor of an audio clip, with a real project under them.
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
import { refreshWorkingProjection, requireLocalProjectBridge, startProjectSession } from "@corvane/page/project/core";
import { applyClipUpdate, undoLastChange } from "@corvane/page/project/edit";
import { entityIntentSlice, projectionSlice } from "@corvane/page/project/read";
import { catalogSlice, initializationSlice, sessionSlice } from "@corvane/page/session";
import { composeStoreSlices, defineStoreSlice } from "@corvane/page/store";
import { AgentThemeProvider, applyStoredTheme, trackStyle } from "@corvane/page/theme";
import { PlatformAdapterContext } from "@corvane/page/ui";
import { transportSlice } from "@corvane/playback/host";
import { confirmedRevision, type EngineProjectSnapshot } from "@corvane/project-ops";
import { useState } from "react";
import { createRoot } from "react-dom/client";
import { editingSlice, pianoRollLayoutSlice } from "../../../pianoRoll/index.ts";
import { voicePeaks } from "../../../pianoRoll/testing/song.ts";
import { recordingSlice } from "../../../recording/recordingSlice.ts";
import { AudioClipEditor, AudioClipEditorHeader, type AudioEditMode, useAudioClipEditorHeader } from "../../index.ts";
import { Lanes } from "./Lanes.tsx";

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

const notices: string[] = [];
const adapter = { notify: (_level: string, message: string) => notices.push(message) } as never;

Object.assign(globalThis, {
  clipsProbe: {
    notices,
    undo: () => undoLastChange(),
    clip: (id: string) => getAppView().entities.clips.get(id),
    /** As the agent does it while a hand is on the clip. */
    update: applyClipUpdate,
  },
  async openSong(snapshot: EngineProjectSnapshot, theme: string, clipId: string) {
    await requireLocalProjectBridge().seedProjectStateIfAbsent(snapshot, confirmedRevision(snapshot.revision));
    await refreshWorkingProjection(startProjectSession(snapshot.projectId), "boot");
    selectionStore.getState().switchClip(clipId);
    createRoot(document.getElementById("root")!).render(<ClipsPage theme={theme} />);
  },
});

function ClipsPage({ theme }: { theme: string }) {
  return (
    <AgentThemeProvider
      themeId={resolveTheme(theme)}
      fontFamily="helvetica"
      chatFontSizePx={13}
      onThemeChange={() => {}}
    >
      <PlatformAdapterContext value={adapter}>
        <main style={{ display: "flex", flexDirection: "column", height: "100%" }}>
          <Lanes />
          <Editor />
        </main>
      </PlatformAdapterContext>
    </AgentThemeProvider>
  );
}

function Editor() {
  const [editMode, setEditMode] = useState<AudioEditMode>("trim");
  const header = useAudioClipEditorHeader(undefined, undefined, editMode, setEditMode);
  return (
    <section
      data-testid="editor"
      style={{
        ...trackStyle(1),
        display: "flex",
        flex: 1,
        flexDirection: "column",
        minHeight: 0,
        background: "var(--agent-surface-chrome)",
      }}
    >
      <AudioClipEditorHeader {...header} />
      <div style={{ flex: 1, minHeight: 0 }}>
        <AudioClipEditor editMode={editMode} />
      </div>
    </section>
  );
}
