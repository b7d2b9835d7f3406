import { getAppView } from "@corvane/page/appState";
import type { ClipRecord } from "@corvane/project-ops";
import { createStore, useStore } from "zustand";
import { readChosenClipId, useChosenClipId } from "./chosenClip.ts";

const NOTHING: ReadonlySet<string> = new Set();

/**
 * The clips that are moved, copied and deleted together, whatever tracks they lie on. The chosen clip is one of them:
 * commands begin with that, so with any other clip chosen, nothing is picked.
 */
const group = createStore<ReadonlySet<string>>(() => NOTHING);

const whileChosen = (ids: ReadonlySet<string>, chosenClipId: string | null): ReadonlySet<string> =>
  chosenClipId !== null && ids.has(chosenClipId) ? ids : NOTHING;

export const useClipGroup = (): ReadonlySet<string> => whileChosen(useStore(group), useChosenClipId());

export const clearClipGroup = (): void => {
  if (group.getState().size > 0) group.setState(NOTHING, true);
};

export const pickClips = (clipIds: readonly string[]): void => group.setState(new Set(clipIds), true);

/** Takes a clip in, or out again. The chosen clip stays. */
export function toggleInClipGroup(clipId: string): void {
  const chosenClipId = readChosenClipId();
  const picked = whileChosen(group.getState(), chosenClipId);
  const ids = new Set(picked.size === 0 && chosenClipId !== null ? [chosenClipId] : picked);
  if (ids.has(clipId) && clipId !== chosenClipId) ids.delete(clipId);
  else ids.add(clipId);
  group.setState(ids, true);
}

/** The clip, and what is picked with it. One outside the group goes alone. */
export function clipsPickedWith(clip: ClipRecord, chosenClipId = readChosenClipId()): readonly ClipRecord[] {
  const ids = whileChosen(group.getState(), chosenClipId);
  if (!ids.has(clip.id)) return [clip];
  const { clips } = getAppView().entities;
  return [clip, ...[...ids].flatMap((id) => (id === clip.id ? [] : (clips.get(id) ?? [])))];
}
