// The file browser beside a song that takes its files, over real folders and the real audio host.
import "./page.css";
import { resolveTheme } from "@corvane/agent";
import * as edges from "@corvane/agent/channels";
import { createDesktopBridge } from "@corvane/bridge";
import {
  appStorePort,
  arrangementLayoutPort,
  compositionSlice,
  type ProjectListState,
  selectionSlice,
  shellSlice,
  transportPort,
} from "@corvane/page/appState";
import { modelPresetsSlice } from "@corvane/page/models";
import { refreshWorkingProjection, requireLocalProjectBridge, startProjectSession } from "@corvane/page/project/core";
import {
  entityIntentSlice,
  parameterInteractionSlice,
  projectionSlice,
  useProjectView,
} from "@corvane/page/project/read";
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
import { HoverTooltipLayer, PlatformAdapterContext } from "@corvane/page/ui";
import { SidecarPlaybackBridge } from "@corvane/playback/bridge";
import { getEngineDiagnostics, transportSlice, transportStore } from "@corvane/playback/host";
import { ensurePlaybackEngine, playbackBridgeFactory } from "@corvane/playback/player";
import { confirmedRevision, type EngineProjectSnapshot } from "@corvane/project-ops";
import { createRoot } from "react-dom/client";
import { useArrangementFileDrop } from "../../../media/index.ts";
import { acquireSharedPlayback } from "../../../transport/index.ts";
import { FileBrowserDockHost, searchFileBrowserCommand, toggleFileBrowserCommand } from "../../index.ts";

declare global {
  var invokeStudio: (channel: string, ...args: unknown[]) => Promise<unknown>;
}

const listeners = new Map<string, Set<(...payload: unknown[]) => void>>();
globalThis.hearStudio = (event, payload) => {
  for (const listener of listeners.get(event) ?? []) listener(payload);
};
const road = {
  async invoke(channel: string, ...args: unknown[]) {
    const reply = (await globalThis.invokeStudio(channel, ...args)) as { data?: { bytes?: number[] } } | null;
    const bytes = reply?.data?.bytes;
    return bytes ? { ...reply, data: { bytes: Uint8Array.from(bytes) } } : reply;
  },
  send: () => {},
  callSync: () => null,
  on(channel: string, listener: (...payload: unknown[]) => void) {
    const heard = listeners.get(channel) ?? new Set();
    listeners.set(channel, heard.add(listener));
    return () => void heard.delete(listener);
  },
  filePath: () => "",
};
const { fileBrowser, audioSidecar, audioImport, localProject } = createDesktopBridge(road, edges, {
  platform: "linux",
  featureFlagsOverride: "",
  addresses: {} as never,
});
globalThis.corvaneDesktop = { fileBrowser, audioSidecar, audioImport, localProject } as never;

const { slice: projectListSlice } = defineStoreSlice<ProjectListState>("projectList", () => ({ projects: [] }));
const root = composeStoreSlices(
  ...[sessionSlice, initializationSlice, catalogSlice, shellSlice, compositionSlice, selectionSlice],
  ...[projectListSlice, projectionSlice, entityIntentSlice, parameterInteractionSlice, modelPresetsSlice],
  transportSlice,
);
appStorePort.bind(root.api);
transportPort.bind({ read: () => transportStore.getState(), apply: (change) => transportStore.setState(change) });
recordingPort.bind({ read: () => ({}) as never, apply: () => {} });
arrangementLayoutPort.bind({ rememberSelectedTrack: () => {}, pruneTracks: () => {} });
root.bind();
playbackBridgeFactory.bind((options) => new SidecarPlaybackBridge(options));

const notices: string[] = [];
Object.assign(globalThis, {
  probe: {
    notices,
    startEngine: () => ensurePlaybackEngine(acquireSharedPlayback()),
    engine: getEngineDiagnostics,
    search: () => searchFileBrowserCommand.run!({} as never),
    toggle: () => toggleFileBrowserCommand.run!({} as never),
    async open(snapshot: EngineProjectSnapshot) {
      await requireLocalProjectBridge().seedProjectStateIfAbsent(snapshot, confirmedRevision(snapshot.revision));
      await refreshWorkingProjection(startProjectSession(snapshot.projectId), "boot");
    },
  },
});

const LANE_HEIGHT = 64;
const PIXELS_PER_BEAT = 40;

function Song() {
  const { tracks, trackOrder, clips, clipsByTrack } = useProjectView();
  const { zoneProps, overlay } = useArrangementFileDrop({
    tracks: trackOrder.map((id) => tracks.get(id)!),
    metrics: trackOrder.map((trackId, index) => {
      const top = index * LANE_HEIGHT;
      return { trackId, top, bottom: top + LANE_HEIGHT, clipLaneHeight: LANE_HEIGHT };
    }),
    locateDropPoint: (x, y) => {
      const row = Math.floor(y / LANE_HEIGHT);
      return { trackIndex: row < trackOrder.length ? row : null, beat: Math.round(x / PIXELS_PER_BEAT) };
    },
    scrollX: 0,
    pixelsPerBeat: PIXELS_PER_BEAT,
    timeSignature: "4/4",
  });
  return (
    <section data-testid="song" {...zoneProps}>
      {trackOrder.map((id) => (
        <article key={id}>{(clipsByTrack.get(id) ?? []).map((clipId) => clips.get(clipId)!.name).join()}</article>
      ))}
      {overlay}
    </section>
  );
}

const adapter = {
  notify: (_: string, message: string) => void notices.push(message),
  getAuthToken: async () => null,
} as unknown as PlatformAdapter;

createRoot(document.getElementById("root")!).render(
  <AgentThemeProvider
    themeId={resolveTheme(location.hash.slice(1) || "studio")}
    fontFamily="helvetica"
    chatFontSizePx={13}
    onThemeChange={() => {}}
  >
    <PlatformAdapterContext value={adapter}>
      <AuthProvider adapter={adapter} client={null}>
        <UserSettingsProvider>
          <main>
            <Song />
            <FileBrowserDockHost sampleTargets={{}} />
          </main>
          <HoverTooltipLayer isEnabled />
        </UserSettingsProvider>
      </AuthProvider>
    </PlatformAdapterContext>
  </AgentThemeProvider>,
);
