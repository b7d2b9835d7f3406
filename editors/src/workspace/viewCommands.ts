import type { AppCommand, CommandId, CommandSource } from "@corvane/agent";
import { clampNoteZoom } from "@corvane/api-contracts";
import { compositionStore, selectionStore, shellStore } from "@corvane/page/appState";
import { giveKeysToEditor, isGoingByTab, unlessHeld } from "@corvane/page/keyboard";
import { selectShownNotes } from "../pianoRoll/commands/shownRoll.ts";
import { goOnAt } from "./detail/goOnAt.ts";
import { focusEditor } from "./focusEditor.ts";

const shell = shellStore.getState;
const NOTE_ZOOM_STEP = 0.25;
const SMALLEST_NOTE_ZOOM = 1e-6;

/** What the commands do that choose what is shown of the editors, or all that is. */
export const viewCommandBehaviours = {
  "edit.select-all": { run: unlessHeld(selectShownNotes) },
  "view.show-clip": { run: ({ source }) => void showClip(source) },
  "view.show-device": {
    run({ source }) {
      shell().showEditors();
      shell().showDetailView("device");
      goOnWithin("device", source);
    },
  },
  "view.show-mix": {
    run({ source }) {
      shell().showEditors();
      shell().showMixView();
      goOnWithin("mix", source);
    },
  },
  "view.toggle-arrangement": {
    checked: () => shell().arrangementViewVisible,
    run: () => void shell().toggleArrangementView(),
  },
  "view.toggle-detail-panel": {
    checked: () => shell().detailPanelVisible,
    run: () => void shell().toggleDetailPanel(),
  },
  "view.toggle-tracks": {
    checked: () => shell().tracksPanelVisible,
    run: () => void shell().toggleTracksPanel(),
  },
  "view.toggle-falling-notes": {
    checked: () => shell().viewMode === "falling-notes",
    run() {
      const isFalling = shell().viewMode === "falling-notes";
      shell().setViewMode(isFalling ? "workspace" : "falling-notes");
      if (isFalling) requestAnimationFrame(goOnInEditor);
    },
  },
  "view.zoom-note-height-in": { run: () => void zoomNoteHeight(NOTE_ZOOM_STEP) },
  "view.zoom-note-height-out": { run: () => void zoomNoteHeight(-NOTE_ZOOM_STEP) },
} as const satisfies { readonly [Id in CommandId]?: Pick<AppCommand, "checked" | "run"> };

/** What had the focus went with the editors, and Tab would begin at the window's top. */
function goOnInEditor(): void {
  const { workspaceFocusTarget, selectedContextArea } = shell();
  const isLost = document.activeElement === document.body;
  if (isLost && selectedContextArea === workspaceFocusTarget) focusEditor(workspaceFocusTarget);
}

/** The keys go with it: without a pointer there is no other way from the clips to their notes. */
function showClip(source: CommandSource): void {
  const { showEditors, showDetailView, setWorkspaceFocusTarget, setSelectedContextArea } = shell();
  showEditors();
  showDetailView("clip");
  // Who has clicked on a view's button has chosen nothing in it.
  if (source === "ui" && !isGoingByTab()) return;
  setWorkspaceFocusTarget("piano-roll");
  setSelectedContextArea("piano-roll");
  giveKeysToEditor();
  if (source === "ui") return;
  // A fader that had the focus would go on taking the arrow keys. Only the ring shows that they mean the notes: the clip is
  // still highlighted.
  requestAnimationFrame(() => focusEditor("piano-roll", true));
}

/** Who uses only keys would come there with Tab through the controls of all tracks. */
function goOnWithin(view: "device" | "mix", source: CommandSource): void {
  // The panel's own buttons keep the focus: the arrow keys go on from one to the next.
  if (source === "ui" || !isGoingByTab()) return;
  requestAnimationFrame(() => {
    const section = document.querySelector<HTMLElement>(`[data-detail-section="${view}"]`);
    const track = `[data-track-id="${CSS.escape(selectionStore.getState().trackId)}"]`;
    const place = section?.querySelector<HTMLElement>(track) ?? section;
    if (place) goOnAt(place);
  });
}

function zoomNoteHeight(change: number): void {
  const { activeCompositionSettings, setCompositionSettings } = compositionStore.getState();
  const held = activeCompositionSettings.noteZoom ?? 1;
  const noteZoom = clampNoteZoom(held + change);
  if (Math.abs(noteZoom - held) >= SMALLEST_NOTE_ZOOM) setCompositionSettings({ noteZoom });
}
