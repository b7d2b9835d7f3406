// All editors over a real project, real files and the real audio host.
import { COMMAND_IDS, COMMANDS } from "@corvane/agent";
import { getAppView, selectionStore, shellStore } from "@corvane/page/appState";
import { bindKeyboardCommandContext } from "@corvane/page/keyboard";
import { onHistoryNotice } from "@corvane/page/project/core";
import { applyClipUpdate, redoLastChange, undoLastChange, updateTrack } from "@corvane/page/project/edit";
import { selectTrack } from "@corvane/page/project/read";
import type { PlatformAdapter } from "@corvane/page/session";
import { mountTestPage } from "@corvane/page/testing/mount";
import { createPlaybackBridge } from "@corvane/playback/bridge";
import { desktopAudioAnalysisPort, transportStore } from "@corvane/playback/host";
import { AudioAnalysisSessionCache, audioAnalysisServicesPort } from "@corvane/playback/plans";
import { playbackBridgeFactory } from "@corvane/playback/player";
import { automationRecorder } from "../../../automation/index.ts";
import { FallingNotesView } from "../../../fallingNotes/index.ts";
import { importAudioFileToTrack } from "../../../media/index.ts";
import { createStudioBridge } from "../../../media/testing/studioBridge.ts";
import { VOICE_HASH, voicePeaks } from "../../../pianoRoll/testing/song.ts";
import { recordingStore } from "../../../recording/index.ts";
import { editorsState } from "../../../testing/editorsState.ts";
import { initPlaybackEngine, runTransportCommand } from "../../../transport/index.ts";
import { viewCommandBehaviours, WorkspaceEditors } from "../../index.ts";

const studio = createStudioBridge();
/**
 * Peaks for `VOICE_HASH` are answered here and never asked of the studio bridge; other requests go
 * through to it. The spread comes first, so that this `readPeakCache` replaces the bridge's own.
 */
const audioImport = {
  ...studio.audioImport,
  // The song's voice is only drawn.
  readPeakCache: (request: { contentHash: string }) =>
    request.contentHash === VOICE_HASH
      ? { ok: true, entry: voicePeaks() }
      : studio.audioImport.readPeakCache(request as never),
};

// Both ports are bound while the module loads, before `mountTestPage` is called with the `prepare`
// step that starts the playback engine.
playbackBridgeFactory.bind(createPlaybackBridge);
audioAnalysisServicesPort.bind({
  audioAnalysisPort: desktopAudioAnalysisPort,
  audioAnalysisSessionCache: new AudioAnalysisSessionCache(),
});
/**
 * The wider type lets any command id be looked up. An id without a behaviour gives undefined, and
 * spreading that adds nothing.
 */
const behaviours: Record<string, object> = viewCommandBehaviours;
bindKeyboardCommandContext({
  bindings: Object.fromEntries(COMMAND_IDS.map((id) => [id, { id, ...COMMANDS[id], ...behaviours[id] }])),
  // Read anew at each call, so that the keys follow the focus target as it moves between editors.
  readScope: () => ({ workspace: true, editors: true, focusTarget: shellStore.getState().workspaceFocusTarget }),
  isFlagEnabled: () => true,
  context: { notify: () => {}, navigateToProject: async () => {}, nativeEdit: async () => {} },
});

/**
 * One list for both sources: what the adapter and the engine are told through `notify`, and the
 * history's notices. The probe hands out this same array, so a page's messages can be read in the
 * order they came, each as "level: message".
 */
const notices: string[] = [];
const notify: PlatformAdapter["notify"] = (level, message) => void notices.push(`${level}: ${message}`);
onHistoryNotice(({ type, message }) => notify(type, message));

/**
 * Both store hooks run before the early return, as React needs the same hooks in each render. A
 * pulled height goes into the shell store and comes back from there as a prop.
 */
function Studio() {
  const topHeight = shellStore(({ panelSizes }) => panelSizes.workspaceTopHeight);
  if (shellStore.use.viewMode() === "falling-notes") return <FallingNotesView />;
  return (
    <WorkspaceEditors
      workspaceTopHeight={topHeight}
      onWorkspaceResize={(height) => shellStore.getState().setPanelSize("workspaceTopHeight", height)}
      onUndo={() => undoLastChange()}
      onRedo={() => redoLastChange()}
    />
  );
}

// `bridge` stands after the spread, so that it wins over one from `editorsState`. The probe's
// state entries are getters, not values: each call gives the state of that moment.
mountTestPage({
  ...editorsState,
  bridge: { ...studio, audioImport },
  adapter: { notify },
  prepare: () => initPlaybackEngine({ notify, isRecording: () => false }),
  probe: {
    notices,
    view: getAppView,
    shell: shellStore.getState,
    selection: selectionStore.getState,
    transport: transportStore.getState,
    recording: recordingStore.getState,
    // Needs a selected track. Opens a touch session on that track's volume with no points yet;
    // `endAutomation` resets the recorder afterwards.
    recordAutomation() {
      const { projectId, trackId } = getAppView();
      const target = { targetKey: "volume", laneId: "volume", trackId: trackId!, projectId, mode: "touch" } as const;
      automationRecorder.ensureSession(target, { points: [] });
    },
    endAutomation: () => automationRecorder.reset(),
    selectTrack,
    updateTrack,
    updateClip: applyClipUpdate,
    importAudio: (trackId: string, startBeat: number) => importAudioFileToTrack(trackId, { startBeat }),
    transportCommand: runTransportCommand,
    undo: () => undoLastChange(),
  },
  view: (
    <main style={{ display: "flex", height: "100vh", background: "var(--agent-surface-chrome)" }}>
      <Studio />
    </main>
  ),
});
