import { selectionStore, shellStore } from "@corvane/page/appState";
import { isEditableTarget, isGoingByTab } from "@corvane/page/keyboard";
import { focusEditor, isRingInEditor } from "../workspace/focusEditor.ts";

/**
 * After a track or clips have come, while the focus is still where they were asked for, or at the neighbour of a track that
 * has gone. Tab and the arrow keys would go on from there, and not from what is chosen by now.
 */
export function focusChosen(): void {
  const { activeElement } = document;
  const isBeside = isRingInEditor() || activeElement?.closest(".arrangement");
  // Who is typing a name already goes on with that.
  if (!isBeside || isEditableTarget(activeElement)) return;
  const { areTracksMeant, workspaceFocusTarget } = shellStore.getState();
  if (areTracksMeant) focusTrackName(selectionStore.getState().trackId);
  else focusEditor(workspaceFocusTarget);
}

/** From there, the keys go on to the track's clips and controls. */
function focusTrackName(trackId: string): void {
  const row = document.querySelector(`.track-header[data-track-id="${trackId}"]`);
  row?.querySelector<HTMLElement>(".track-name")?.focus({ preventScroll: true, focusVisible: isGoingByTab() });
}
