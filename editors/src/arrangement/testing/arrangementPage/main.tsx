// The arrangement over a real project. Its headers and commands are built elsewhere; here they are only names.
import type { CommandContext } from "@corvane/agent";
import { getAppView, reportPlaybackAssets, selectionStore, shellStore } from "@corvane/page/appState";
import {
  createMidiTrack,
  deleteClip,
  redoLastChange,
  undoLastChange,
  writeClipScript,
} from "@corvane/page/project/edit";
import { clickSelectTrack } from "@corvane/page/project/read";
import { sessionStore } from "@corvane/page/session";
import { mountTestPage } from "@corvane/page/testing/mount";
import { transportStore } from "@corvane/playback/host";
import { createAutomationLane, deleteAutomationLane } from "../../../automation/laneOperations.ts";
import { drawnVoice } from "../../../pianoRoll/testing/song.ts";
import { recordingStore } from "../../../recording/recordingSlice.ts";
import { editorsState } from "../../../testing/editorsState.ts";
import { arrangementEditCommands } from "../../commands/useArrangementEditCommands.ts";
import {
  type ArrangementParts,
  ArrangementRowFrame,
  ArrangementView,
  arrangementLayoutStore,
  arrangementStore,
} from "../../index.ts";
import { scrollArrangementTo } from "../../scroll/saveScroll.ts";

/** What each menu was opened for. */
const menus: unknown[] = [];
/**
 * Set anew each time `useCommands` runs, so `press` in the probe calls the commands of the latest
 * run. Until the view has called it once, there is nothing to press.
 */
let editCommands: ReturnType<typeof arrangementEditCommands>;
const parts: ArrangementParts = {
  useCommands(host) {
    editCommands = arrangementEditCommands(host);
    // There is no toolbar or dialog on this page, so a command can only be reached through
    // `press`.
    return {
      toolbar: null,
      dialog: null,
      emptyState: () => <p>Start arranging</p>,
      handleArrangementContextMenu(event, payload) {
        event.preventDefault();
        // Pushed in the order of opening, into the one array that the probe is given. The array
        // must be filled in place: a new one assigned here would not be the one handed over.
        menus.push(payload);
      },
      handleTracksContextMenu: (event) => event.preventDefault(),
    };
  },
  // The row's place and height come from the layout, and the remaining props go to the frame
  // unread. Those written out come after the spread, so they win over any of the same name.
  TrackHeaderRow: ({ track, row, ...props }) => (
    <ArrangementRowFrame
      {...props}
      trackId={track.id}
      trackName={track.name}
      top={row.top}
      height={row.height}
      resizeLayer="header"
    >
      <button type="button" className="btn quiet" onClick={() => clickSelectTrack(track.id)}>
        {track.name}
      </button>
    </ArrangementRowFrame>
  ),
};

mountTestPage({
  ...editorsState,
  bridge: drawnVoice,
  probe: {
    menus,
    view: getAppView,
    selection: selectionStore,
    shell: shellStore,
    transport: transportStore,
    recording: recordingStore,
    arrangement: arrangementStore,
    scrollTo: scrollArrangementTo,
    layouts: arrangementLayoutStore,
    session: sessionStore,
    reportPlaybackAssets,
    createTrack: createMidiTrack,
    deleteClip,
    writeClipScript,
    // Wrapped so that whatever a caller passes is dropped and the change is undone without
    // arguments.
    undo: () => undoLastChange(),
    redo: () => redoLastChange(),
    // The cast hides that only `source` is filled in: a command that reads another field of its
    // context finds undefined. Being async, it turns an error thrown by the command into a
    // rejected promise.
    press: async (id: keyof typeof editCommands) => editCommands[id]({ source: "key" } as CommandContext),
    createAutomationLane,
    deleteAutomationLane,
  },
  view: (
    <main style={{ display: "flex", height: "100%" }}>
      <ArrangementView parts={parts} />
    </main>
  ),
});
