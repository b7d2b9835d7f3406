// The export button over a real project, the real audio host and encoder.
import type { CommandContext, NoticeAction } from "@corvane/agent";
import { getAppView, shellStore } from "@corvane/page/appState";
import { closeProjectProjection } from "@corvane/page/project/core";
import { createMidiClip, createMidiTrack, setTrackAutomationMode, undoLastChange } from "@corvane/page/project/edit";
import type { PlatformAdapter } from "@corvane/page/session";
import { mountTestPage } from "@corvane/page/testing/mount";
import { createPlaybackBridge } from "@corvane/playback/bridge";
import { transportStore } from "@corvane/playback/host";
import { playbackBridgeFactory } from "@corvane/playback/player";
import { followTransportForRecording } from "../../../automation/index.ts";
import { editorsState } from "../../../testing/editorsState.ts";
import { initPlaybackEngine, runTransportCommand } from "../../../transport/index.ts";
import { bounceAndTell } from "../../export/exportAndTell.ts";
import { onExportCommitting } from "../../export/mediaExportClient.ts";
import { ExportMenu, exportCommands, exportTrackMidi, importAudioFileToTrack } from "../../index.ts";
import { createStudioBridge } from "../studioBridge.ts";

const notices: string[] = [];
/**
 * Overwritten by each notice, also by one without an action, after which takeOffer does nothing.
 */
let latestAction: NoticeAction | undefined;
const notify: PlatformAdapter["notify"] = (level, message, action) => {
  notices.push(`${level}: ${message}`);
  latestAction = action;
};

// Bound before the page is mounted, as prepare starts the playback engine.
playbackBridgeFactory.bind(createPlaybackBridge);
mountTestPage({
  ...editorsState,
  bridge: createStudioBridge(),
  adapter: { notify },
  prepare() {
    initPlaybackEngine({ notify, isRecording: () => false });
    followTransportForRecording();
  },
  probe: {
    notices,
    // Does what a click on the latest notice's action would do.
    takeOffer: () => latestAction?.run(),
    transport: () => transportStore.getState(),
    importAudio: (trackId: string, startBeat = 2) => importAudioFileToTrack(trackId, { startBeat }),
    setAutomationMode: setTrackAutomationMode,
    // Wrapped so that arguments given to the probe don't reach createMidiTrack.
    createMidiTrack: () => createMidiTrack(),
    createClip: (trackId: string, startBeat: number) => createMidiClip(trackId, { startBeat }),
    undo: () => undoLastChange(),
    changeDuringExport() {
      // The listener removes itself first, so one call changes the project during one export only.
      // It reads stop, so it can't run before onExportCommitting has returned. The new track isn't
      // awaited, and the export goes on meanwhile.
      const stop = onExportCommitting(() => {
        stop();
        void createMidiTrack();
      });
    },
    leaveDuringExport() {
      const stop = onExportCommitting(({ projectId }) => {
        stop();
        // The timeout closes the project in a later task, after this listener has returned, and
        // not in the midst of the call that announced the commit.
        setTimeout(() => closeProjectProjection(projectId, { wasActive: true }));
      });
    },
    play: () => runTransportCommand({ action: "play" }),
    requestFormat: () => shellStore.getState().requestExportFormat(),
    // The command gets a context with nothing but notify. The cast hides that from the type
    // checker, so a command that reads another field finds it undefined.
    run: (id: keyof typeof exportCommands) => exportCommands[id].run!({ notify } as unknown as CommandContext),
    bounce: (trackId: string) => bounceAndTell(notify, trackId),
    // The view is read on each call, so the export sees the project as it is then and not as it
    // was when the page was mounted.
    trackMidi: (trackId: string) => exportTrackMidi({ state: getAppView(), trackId }),
  },
  view: (
    <main style={{ display: "flex", justifyContent: "end", width: 480, padding: 8 }}>
      <ExportMenu />
    </main>
  ),
});
