import { chosenClipIdOf, selectionStore, shellStore } from "@corvane/page/appState";

/** What the arrangement's keys act on, and what it shows as selected. In the track list, they mean tracks. */
export const readChosenClipId = (): string | null =>
  shellStore.getState().selectedContextArea === "tracks" ? null : chosenClipIdOf(selectionStore.getState());

export function useChosenClipId(): string | null {
  const isInTrackList = shellStore(({ selectedContextArea }) => selectedContextArea === "tracks");
  const chosen = selectionStore(chosenClipIdOf);
  return isInTrackList ? null : chosen;
}
