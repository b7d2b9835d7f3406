import { chosenClipIdOf, selectionStore, shellStore } from "@corvane/page/appState";

/** What the arrangement's keys act on, and what it shows as selected. In the track list, they mean tracks. */
export const readChosenClipId = (): string | null =>
  shellStore.getState().areTracksMeant ? null : chosenClipIdOf(selectionStore.getState());

export function useChosenClipId(): string | null {
  const chosen = selectionStore(chosenClipIdOf);
  return shellStore.use.areTracksMeant() ? null : chosen;
}
