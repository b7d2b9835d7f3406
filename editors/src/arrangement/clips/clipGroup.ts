import { getAppView } from "@corvane/page/appState";
import type { ClipRecord } from "@corvane/project-ops";
import { createStore, useStore } from "zustand";

/** The clips that are moved, copied and deleted together, whatever tracks they lie on. */
const group = createStore<ReadonlySet<string>>(() => new Set());

export const useIsInClipGroup = (clipId: string): boolean => useStore(group, (ids) => ids.has(clipId));

export const useClipGroup = (): ReadonlySet<string> => useStore(group);

export const clearClipGroup = (): void => {
  if (group.getState().size > 0) group.setState(new Set(), true);
};

export const pickClips = (clipIds: readonly string[]): void => group.setState(new Set(clipIds), true);

/** Takes a clip in, or out again. The open clip belongs to the group that is begun with another. */
export function toggleInClipGroup(clipId: string): void {
  const picked = group.getState();
  const { activeClipId } = getAppView();
  const ids = new Set(activeClipId === null || picked.has(activeClipId) ? picked : [activeClipId]);
  if (ids.has(clipId) && clipId !== activeClipId) ids.delete(clipId);
  else ids.add(clipId);
  group.setState(ids, true);
}

/** The clip, and what is picked with it. One outside the group goes alone. */
export function clipsPickedWith(clip: ClipRecord): readonly ClipRecord[] {
  const ids = group.getState();
  if (!ids.has(clip.id)) return [clip];
  const { clips } = getAppView().entities;
  return [clip, ...[...ids].flatMap((id) => (id === clip.id ? [] : (clips.get(id) ?? [])))];
}
