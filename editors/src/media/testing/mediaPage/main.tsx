// Lanes and an instrument's slot that take files, over a real project, for tests in the real browser.
import "./page.css";
import type { DriverDrop } from "@corvane/agent";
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
import { modelPresetsSlice } from "@corvane/page/models";
import { refreshWorkingProjection, requireLocalProjectBridge, startProjectSession } from "@corvane/page/project/core";
import { undoLastChange } from "@corvane/page/project/edit";
import { entityIntentSlice, projectionSlice, selectTrack, useProjectView } from "@corvane/page/project/read";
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
import { transportSlice } from "@corvane/playback/host";
import { confirmedRevision, type EngineProjectSnapshot } from "@corvane/project-ops";
import { useState } from "react";
import { createRoot } from "react-dom/client";
import {
  beginSoundChoice,
  createFileBrowserClient,
  runImportAudioCommand,
  startBrowserFileDrag,
  useArrangementFileDrop,
  useAudioImport,
  useFileBrowserImport,
  useSampleDrop,
  useSampleImport,
} from "../../index.ts";

declare global {
  var invokeStudio: (channel: string, ...args: unknown[]) => Promise<unknown>;
}

const invoke = async (channel: string, ...args: unknown[]) => {
  const reply = (await globalThis.invokeStudio(channel, ...args)) as { data?: { bytes?: number[] } } | null;
  const bytes = reply?.data?.bytes;
  return bytes ? { ...reply, data: { bytes: Uint8Array.from(bytes) } } : reply;
};
let driverDrop: (drop: unknown) => void = () => {};
globalThis.corvaneDesktop = {
  localProject: { invoke, on: () => () => {} },
  audioImport: {
    pickAndImport: (input: object) => invoke("audio-import/pick-and-import", input),
    scheduleUnreferencedAssetGc: (input: object) => invoke("audio-import/schedule-unreferenced-asset-gc", input),
  },
  fileBrowser: {
    invoke,
    on(_: string, handler: typeof driverDrop) {
      driverDrop = handler;
      return () => {};
    },
    getPathForFile: () => "",
  },
} as never;

const { slice: projectListSlice } = defineStoreSlice<ProjectListState>("projectList", () => ({ projects: [] }));
const root = composeStoreSlices(
  ...[sessionSlice, initializationSlice, catalogSlice, shellSlice, compositionSlice, selectionSlice],
  ...[projectListSlice, projectionSlice, entityIntentSlice, modelPresetsSlice, transportSlice],
);
appStorePort.bind(root.api);
const transport = { tempo: 120, loopStart: 0, loopEnd: 16, isLooping: false, masterVolumeDb: 0 };
transportPort.bind({ read: () => transport as never, apply: () => {} });
recordingPort.bind({ read: () => ({}) as never, apply: () => {} });
arrangementLayoutPort.bind({ rememberSelectedTrack: () => {}, pruneTracks: () => {} });
root.bind();

const notices: string[] = [];
const assigned: string[] = [];
const notify = (_: string, message: string) => void notices.push(message);

Object.assign(globalThis, {
  probe: {
    notices,
    assigned,
    selectTrack,
    selectedTrack: () => selectionStore.getState().trackId,
    undo: undoLastChange,
    importAudio: () => runImportAudioCommand({ notify }).catch((error: Error) => notify("", error.message)),
    drop: (drop: DriverDrop) => driverDrop(drop),
    choosePreset: (trackId: string) => beginSoundChoice(trackId).settle(),
    async open(snapshot: EngineProjectSnapshot) {
      await requireLocalProjectBridge().seedProjectStateIfAbsent(snapshot, confirmedRevision(snapshot.revision));
      await refreshWorkingProjection(startProjectSession(snapshot.projectId), "boot");
    },
  },
});

const LANE_HEIGHT = 64;
const PIXELS_PER_BEAT = 40;

function Arrangement() {
  const { tracks, trackOrder, clips, clipsByTrack } = useProjectView();
  const rows = trackOrder.map((id) => tracks.get(id)!);
  const { zoneProps, overlay } = useArrangementFileDrop({
    tracks: rows,
    metrics: rows.map(({ id }, index) => {
      const top = index * LANE_HEIGHT;
      return { trackId: id, top, bottom: top + LANE_HEIGHT, clipLaneHeight: LANE_HEIGHT };
    }),
    locateDropPoint: (x, y) => {
      const row = Math.floor(y / LANE_HEIGHT);
      return { trackIndex: row < rows.length ? row : null, beat: Math.round(x / PIXELS_PER_BEAT) };
    },
    scrollX: 0,
    pixelsPerBeat: PIXELS_PER_BEAT,
    timeSignature: "4/4",
  });
  return (
    <section className="lanes" data-testid="lanes" {...zoneProps}>
      {rows.map(({ id, name }) => (
        <article key={id}>
          {[name, ...(clipsByTrack.get(id) ?? []).map((clipId) => clipText(clips.get(clipId)!))].join(" | ")}
        </article>
      ))}
      {overlay}
    </section>
  );
}

const clipText = ({ name, startBeat, lengthBeats }: { name: string; startBeat: number; lengthBeats: number }) =>
  `${name} ${startBeat}+${lengthBeats}`;

function Slot({ trackId }: { trackId: string }) {
  const { errors, dropSamples } = useSampleImport<string>({
    trackId,
    assign: (target, samples) => assigned.push(`${target}: ${samples.map(({ name }) => name).join()}`),
    sampleKey: () => null,
    skippedMessage: (names) => (names.length > 0 ? `Left out: ${names.join(", ")}` : null),
  });
  const { state, dropProps } = useSampleDrop({ onSamples: (dropped) => void dropSamples("pad", dropped) });
  return (
    <div className="slot" data-testid="slot" data-state={state} {...dropProps}>
      {errors.get("pad")}
    </div>
  );
}

function Browser() {
  const [rootId, setRootId] = useState("");
  const [client] = useState(() => createFileBrowserClient()!);
  const { activate, dialog } = useFileBrowserImport(client);
  const addRoot = async () => {
    const added = await client.addRoot();
    if (!added.cancelled) setRootId(added.root.id);
  };
  const relPath = "tone.wav";
  return (
    <>
      <button type="button" onClick={addRoot}>
        Add folder
      </button>
      {rootId && (
        <button
          type="button"
          draggable
          onDragStart={({ dataTransfer }) => startBrowserFileDrag(dataTransfer, [{ rootId, relPath, kind: "audio" }])}
          onDoubleClick={() => activate([{ rootId, relPath, kind: "audio", name: relPath }])}
        >
          {relPath}
        </button>
      )}
      {dialog}
    </>
  );
}

function MediaPage() {
  const { trackOrder } = useProjectView();
  const { importAudioToTrack, isImporting, error } = useAudioImport();
  return (
    <main>
      <Arrangement />
      <Slot trackId={trackOrder[0] ?? ""} />
      <Browser />
      <button type="button" disabled={isImporting} onClick={() => importAudioToTrack(trackOrder[0]!)}>
        Import onto the first track
      </button>
      <p role="alert">{error}</p>
    </main>
  );
}

const adapter = { notify, getAuthToken: async () => null } as unknown as PlatformAdapter;

createRoot(document.getElementById("root")!).render(
  <AgentThemeProvider themeId="studio" fontFamily="helvetica" chatFontSizePx={13} onThemeChange={() => {}}>
    <PlatformAdapterContext value={adapter}>
      <AuthProvider adapter={adapter} client={null}>
        <UserSettingsProvider>
          <MediaPage />
        </UserSettingsProvider>
      </AuthProvider>
    </PlatformAdapterContext>
  </AgentThemeProvider>,
);
