import { getAppView, selectionStore, shellStore } from "@corvane/page/appState";
import { onClipFixShown } from "@corvane/page/project/sync";
import type { ClipRecord } from "@corvane/project-ops";
import { useSyncExternalStore } from "react";
import { createStore } from "zustand";
import { readChosenClipId } from "./chosenClip.ts";

const NOTHING: ReadonlySet<string> = new Set();

interface ClipGroup {
  readonly ids: ReadonlySet<string>;
  /** What was copied to make these: with the copies undone, it is chosen and picked again. */
  readonly sources: ClipGroup | null;
}

/**
 * The clips that are moved, copied and deleted together, whatever tracks they lie on. The chosen clip is one of them:
 * commands begin with that, so with any other clip chosen, nothing is picked.
 */
const store = createStore<{ readonly group: ClipGroup | null }>(() => ({ group: null }));

function whileChosen(group: ClipGroup | null, chosenClipId: string | null): ReadonlySet<string> {
  if (chosenClipId === null) return NOTHING;
  const { clips } = getAppView().entities;
  const isGone = ({ ids }: ClipGroup) => [...ids].every((id) => !clips.has(id));
  let holder = group;
  while (holder && isGone(holder)) holder = holder.sources;
  return holder?.ids.has(chosenClipId) ? holder.ids : NOTHING;
}

const readClipGroup = (): ReadonlySet<string> => whileChosen(store.getState().group, readChosenClipId());

/** Another chosen clip renders nobody as long as nothing is picked with it. */
export const useClipGroup = (): ReadonlySet<string> => useSyncExternalStore(subscribeClipGroup, readClipGroup);

function subscribeClipGroup(listener: () => void): () => void {
  const unsubscribes = [store, selectionStore, shellStore].map(({ subscribe }) => subscribe(listener));
  return () => {
    for (const unsubscribe of unsubscribes) unsubscribe();
  };
}

export const clearClipGroup = (): void => store.setState({ group: null });
onClipFixShown(clearClipGroup);

/** For a clip that is about to be chosen: it goes alone, unless it is picked already. */
export function leaveClipGroupFor(clipId: string): void {
  if (!readClipGroup().has(clipId)) clearClipGroup();
}

export const pickCopies = (clipIds: readonly string[]): void =>
  store.setState(({ group }) => ({ group: { ids: new Set(clipIds), sources: group } }));

/** Takes a clip in, or out again. The chosen clip stays. */
export function toggleInClipGroup(clipId: string): void {
  const chosenClipId = readChosenClipId();
  const picked = readClipGroup();
  const ids = new Set(picked.size === 0 && chosenClipId !== null ? [chosenClipId] : picked);
  if (ids.has(clipId) && clipId !== chosenClipId) ids.delete(clipId);
  else ids.add(clipId);
  store.setState({ group: { ids, sources: null } });
}

/** The clip that is shown, and what is picked with it. */
export function readPickedClips(): readonly ClipRecord[] {
  const { activeClipId, entities } = getAppView();
  const shown = activeClipId && entities.clips.get(activeClipId);
  return shown ? clipsPickedWith(shown) : [];
}

/** The clip, and what is picked with it. One outside the group goes alone. */
export function clipsPickedWith(clip: ClipRecord, chosenClipId = readChosenClipId()): readonly ClipRecord[] {
  const ids = whileChosen(store.getState().group, chosenClipId);
  if (!ids.has(clip.id)) return [clip];
  const { clips } = getAppView().entities;
  return [clip, ...[...ids].flatMap((id) => (id === clip.id ? [] : (clips.get(id) ?? [])))];
}
