// The arrangement with its track headers and its commands, over a real project.
import { getAppView, selectionStore, shellStore } from "@corvane/page/appState";
import { undoLastChange } from "@corvane/page/project/edit";
import { mountTestPage } from "@corvane/page/testing/mount";
import { renamePromptHost } from "@corvane/page/ui";
import { transportStore } from "@corvane/playback/host";
import { automationRecordingStore } from "../../../../automation/index.ts";
import { drawnVoice } from "../../../../pianoRoll/testing/song.ts";
import { editorsState } from "../../../../testing/editorsState.ts";
import { useArrangementCommands } from "../../../commands/useArrangementCommands.tsx";
import { ArrangementView, arrangementLayoutStore } from "../../../index.ts";
import type { ArrangementCommandsHost } from "../../../view/arrangementParts.ts";
import { TrackHeaderRow } from "../../TrackHeaderRow.tsx";

declare global {
  // Set from outside the page, and given back by the bridge below for each file dragged.
  var midiDragAnswer: { success: boolean; filePath?: string; error?: string };
}

const dragged: string[] = [];
const notices: string[] = [];
/** The name that the next question for one gets. */
let nextName = "";
// Answers a rename without a dialog. A name that the caller's check refuses goes to the notices
// and counts as cancelled.
renamePromptHost.bind({
  async request({ validate }) {
    const problem = validate?.(nextName);
    if (problem) notices.push(problem);
    return problem ? null : nextName;
  },
});

/**
 * Filled when the arrangement first renders and calls useCommands, so the probe can't ask for the
 * tabbed track before that.
 */
let readTabbedTrackId: ArrangementCommandsHost["readTabbedTrackId"];
/**
 * Kept outside the component, so that each render passes the same object and the same hook.
 */
const PARTS = {
  useCommands(host: ArrangementCommandsHost) {
    readTabbedTrackId = host.readTabbedTrackId;
    return useArrangementCommands(host);
  },
  TrackHeaderRow,
};

function Arrangement() {
  return shellStore.use.arrangementViewVisible() && <ArrangementView parts={PARTS} />;
}

mountTestPage({
  ...editorsState,
  bridge: {
    ...drawnVoice,
    dragMidiFileSync(fileName: string, bytes: Uint8Array) {
      // An entry reads like “Bass.mid true”, where true means that the file has more than 60
      // bytes.
      dragged.push(`${fileName} ${bytes.length > 60}`);
      return globalThis.midiDragAnswer;
    },
  },
  adapter: { notify: (_, message) => void notices.push(message) },
  probe: {
    notices,
    dragged,
    // The name stays for later questions too, until another is given.
    answerRename: (name: string) => {
      nextName = name;
    },
    view: getAppView,
    selection: selectionStore,
    shell: shellStore,
    transport: transportStore,
    layouts: arrangementLayoutStore,
    writing: automationRecordingStore,
    undo: () => undoLastChange(),
    // Wrapped in a function, because the variable is still undefined when this object is made.
    tabbedTrackId: () => readTabbedTrackId(),
  },
  view: (
    <main style={{ display: "flex", height: "100%" }}>
      <Arrangement />
    </main>
  ),
});
