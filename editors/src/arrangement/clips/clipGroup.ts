import { batchAppViewUpdates, getAppView, selectionStore, shellStore } from "@corvane/page/appState";
import { bringCursorToChosenClip } from "@corvane/page/project/edit";
import { selectTrack } from "@corvane/page/project/read";
import type { ClipRecord } from "@corvane/project-ops";
import { useSyncExternalStore } from "react";
import { readChosenClipId } from "./chosenClip.ts";

const NOTHING: ReadonlySet<string> = new Set();

/** With any other clip chosen than one of them, nothing is picked: commands begin with that. */
const whileChosen = (chosenClipId: string | null): ReadonlySet<string> => {
  const { pickedClipIds } = selectionStore.getState();
  return chosenClipId !== null && pickedClipIds.has(chosenClipId) ? pickedClipIds : NOTHING;
};

const readClipGroup = (): ReadonlySet<string> => whileChosen(readChosenClipId());

/** Another chosen clip renders nobody as long as nothing is picked with it. */
export const useClipGroup = (): ReadonlySet<string> => useSyncExternalStore(subscribeClipGroup, readClipGroup);

function subscribeClipGroup(listener: () => void): () => void {
  const unsubscribes = [selectionStore, shellStore].map(({ subscribe }) => subscribe(listener));
  return () => {
    for (const unsubscribe of unsubscribes) unsubscribe();
  };
}

export const pickClips = (pickedClipIds: ReadonlySet<string>): void => selectionStore.setState({ pickedClipIds });

export const clearClipGroup = (): void => pickClips(NOTHING);

/** For a clip that is about to be chosen: it goes alone, unless it is picked already. */
export function leaveClipGroupFor(clipId: string): void {
  if (!readClipGroup().has(clipId)) clearClipGroup();
}

/** Takes a clip in, or out again. When the chosen one goes out, another of them is chosen. */
export function toggleInClipGroup(clipId: string): void {
  const chosenClipId = readChosenClipId();
  const picked = readClipGroup();
  const ids = new Set(picked.size === 0 && chosenClipId !== null ? [chosenClipId] : picked);
  if (ids.size < 2 || !ids.delete(clipId)) ids.add(clipId);
  const next = clipId === chosenClipId && getAppView().entities.clips.get([...ids].at(-1)!);
  batchAppViewUpdates(() => {
    if (next) {
      selectTrack(next.trackId);
      selectionStore.getState().switchClip(next.id);
    }
    pickClips(ids);
    if (next) bringCursorToChosenClip();
  });
}

/** The clip that is shown, and what is picked with it. */
export function readPickedClips(): readonly ClipRecord[] {
  const { activeClipId, entities } = getAppView();
  const shown = activeClipId && entities.clips.get(activeClipId);
  return shown ? clipsPickedWith(shown) : [];
}

/** The clip, and what is picked with it. One outside the group goes alone. */
export function clipsPickedWith(clip: ClipRecord, chosenClipId = readChosenClipId()): readonly ClipRecord[] {
  const ids = whileChosen(chosenClipId);
  if (!ids.has(clip.id)) return [clip];
  const { clips } = getAppView().entities;
  return [clip, ...[...ids].flatMap((id) => (id === clip.id ? [] : (clips.get(id) ?? [])))];
}
