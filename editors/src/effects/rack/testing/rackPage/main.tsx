// The device view over a real project and a made engine.
import "./page.css";
import type { SidecarTrackDiagnostics } from "@corvane/agent";
import { getAppView } from "@corvane/page/appState";
import { undoLastChange } from "@corvane/page/project/edit";
import { selectTrack } from "@corvane/page/project/read";
import { mountTestPage } from "@corvane/page/testing/mount";
import { transportStore } from "@corvane/playback/host";
import type { AutomationTarget } from "@corvane/sound-catalog";
import { automationTargetKey, setAutomationWriteEnabled } from "../../../../automation/index.ts";
import { editorsState } from "../../../../testing/editorsState.ts";
import { startMadeEngine } from "../../../../testing/madeEngine.ts";
import { applyTrackEffectsEdit } from "../../../automationBinding/applyTrackEffectsEdit.ts";
import { DeviceView } from "../../../index.ts";

/**
 * Held at module level so that the engine's callback and `setSound` share it.
 */
let sound: SidecarTrackDiagnostics | undefined;

mountTestPage({
  ...editorsState,
  // The callback reads `sound` whenever it is called, so a later `setSound` shows in the next
  // result. Without a sound the track list is empty, and a lookup by track finds nothing.
  prepare: () => startMadeEngine(() => ({ tracks: sound ? [sound] : [] })),
  probe: {
    selectTrack,
    undo: undoLastChange,
    // Only switches writing on; the key is built as for a synthesizer, whichever target comes in.
    writeAutomation: (target: AutomationTarget) =>
      setAutomationWriteEnabled(automationTargetKey(target, { deviceKind: "synth" }), true),
    transport: transportStore,
    setSound(next: SidecarTrackDiagnostics | undefined) {
      sound = next;
    },
    editEffects: applyTrackEffectsEdit,
    // Looked up afresh on each call, so edits and undos show; an unknown track gives undefined.
    effects: (trackId: string) => getAppView().entities.tracks.get(trackId)?.effects,
  },
  view: (
    <main>
      <DeviceView />
    </main>
  ),
});
