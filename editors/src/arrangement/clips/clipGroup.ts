import { getAppView, selectionStore } from "@corvane/page/appState";
import type { ClipRecord } from "@corvane/project-ops";
import { createStore, useStore } from "zustand";

const NOTHING: ReadonlySet<string> = new Set();

/**
 * The clips that are moved, copied and deleted together, whatever tracks they lie on. The open clip is one of them:
 * commands begin with that, so with any other clip open, nothing is picked.
 */
const group = createStore<ReadonlySet<string>>(() => NOTHING);

const whileOpen = (ids: ReadonlySet<string>, activeClipId: string | null): ReadonlySet<string> =>
  activeClipId !== null && ids.has(activeClipId) ? ids : NOTHING;

export function useIsInClipGroup(clipId: string): boolean {
  const isIn = useStore(group, (ids) => ids.has(clipId));
  return selectionStore(({ activeClipId }) => isIn && whileOpen(group.getState(), activeClipId).has(clipId));
}

export function useClipGroup(): ReadonlySet<string> {
  const ids = useStore(group);
  return selectionStore(({ activeClipId }) => whileOpen(ids, activeClipId));
}

export const clearClipGroup = (): void => {
  if (group.getState().size > 0) group.setState(NOTHING, true);
};

export const pickClips = (clipIds: readonly string[]): void => group.setState(new Set(clipIds), true);

/** Takes a clip in, or out again. The open clip stays. */
export function toggleInClipGroup(clipId: string): void {
  const { activeClipId } = getAppView();
  const picked = whileOpen(group.getState(), activeClipId);
  const ids = new Set(picked.size === 0 && activeClipId !== null ? [activeClipId] : picked);
  if (ids.has(clipId) && clipId !== activeClipId) ids.delete(clipId);
  else ids.add(clipId);
  group.setState(ids, true);
}

/** The clip, and what is picked with it. One outside the group goes alone. */
export function clipsPickedWith(clip: ClipRecord): readonly ClipRecord[] {
  const { activeClipId, entities } = getAppView();
  const ids = whileOpen(group.getState(), activeClipId);
  if (!ids.has(clip.id)) return [clip];
  const { clips } = entities;
  return [clip, ...[...ids].flatMap((id) => (id === clip.id ? [] : (clips.get(id) ?? [])))];
}
