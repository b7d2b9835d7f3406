/*
 * Builds the arrangement's section of the right-click menu, with one set of items for a clip and
 * another for a place in a lane, and carries out opening and renaming itself. Items keep the clip,
 * track and beat they were built with, and act on those when selected. Opening and renaming both
 * go through the same step of choosing the clip, which also settles the group and the selected
 * track. Rejected edits end in the caller's warning.
 */
import {
  type ArrangementCursor,
  batchAppViewUpdates,
  getAppView,
  selectionStore,
  shellStore,
} from "@corvane/page/appState";
import { applyClipUpdate, splitClip } from "@corvane/page/project/edit";
import { selectTrack } from "@corvane/page/project/read";
import { requestRename } from "@corvane/page/ui";
import type { ContextMenuItem, ContextMenuSection } from "@corvane/page/ui/menu/contextMenu";
import { type ClipRecord, checkDisplayNameAvailable } from "@corvane/project-ops";
import type { Warn } from "../useWarning.ts";
import { runWaitingAudioClipEdits } from "./AudioClipEditQueue.ts";
import { leaveClipGroupFor } from "./clipGroup.ts";
import { copyClips, cutClips, deleteClips, duplicateClips, pasteClips, showingCopies } from "./clipGroupEdits.ts";
import { canSplitClipAt } from "./clipNeighbours.ts";

/** What was clicked: a clip, or an empty place in a lane. */
export interface ClipMenuPayload {
  readonly clipId?: string;
  readonly trackId?: string;
  readonly beat?: number | null;
}

interface ClipMenuContext {
  readonly payload: ClipMenuPayload | null | undefined;
  readonly cursor: ArrangementCursor | null;
  readonly selectedTrackId: string | null;
  readonly clips: ReadonlyMap<string, ClipRecord>;
  readonly hasClipboard: boolean;
  readonly warn: Warn;
  readonly reveal: (place: ArrangementCursor) => void;
  /** Makes an empty clip. */
  readonly createClipAt: (trackId: string, beat: number) => void;
  /** The keys have gone from the clip to its notes. */
  readonly goOnInNotes: () => void;
}

/** The arrangement's part of the menu of a right-click. */
export function clipContextMenuSections(context: ClipMenuContext): readonly ContextMenuSection[] {
  const { payload, cursor, selectedTrackId } = context;
  const trackId = payload?.trackId ?? cursor?.trackId ?? selectedTrackId;
  // Track and beat fall back separately: a click that gives a track but no beat takes the cursor's
  // beat on the clicked track. Beat 0 is a real place and is kept, since only null and undefined
  // fall through.
  const beat = payload?.beat ?? cursor?.beat ?? null;
  const items = payload?.clipId ? clipItems(payload.clipId, beat, context) : laneItems(trackId, beat, context);
  return [{ id: "arrangement", title: "Arrangement", items }];
}

function clipItems(clipId: string, beat: number | null, context: ClipMenuContext): ContextMenuItem[] {
  const { clips, warn, reveal, goOnInNotes } = context;
  const clip = clips.get(clipId);
  // Nothing starts before the item is selected. The action has to return its promise, because a
  // rejection reaches the warning only through it.
  const run = (action: () => Promise<unknown>, failure: string) => () => {
    action().catch((error) => warn(error, failure));
  };
  return [
    {
      id: "arrangement-open-clip-view",
      label: "Open clip view",
      onSelect() {
        openClipView(clipId);
        goOnInNotes();
      },
    },
    {
      id: "arrangement-rename",
      label: "Rename clip",
      disabled: !clip,
      onSelect: run(async () => clip && renameClip(clip, context), "Failed to rename clip"),
    },
    {
      id: "arrangement-split",
      label: "Split clip here",
      disabled: !canSplitClipAt(clip, beat),
      onSelect: run(() => {
        // Audio edits that still wait go first, so that the split meets the clip as it was last
        // left.
        runWaitingAudioClipEdits();
        return splitClip(clipId, beat!);
      }, "Failed to split clip"),
    },
    {
      id: "arrangement-copy",
      label: "Copy clip",
      command: "edit.copy",
      // Like cutting, duplicating and deleting, this takes along what is picked with the clip,
      // while a clip outside the group goes alone. It returns no promise, so it needs no wrapper.
      onSelect: () => copyClips(clipId),
    },
    {
      id: "arrangement-cut",
      label: "Cut clip",
      command: "edit.cut",
      onSelect: run(() => cutClips(clipId), "Failed to cut clip"),
    },
    {
      id: "arrangement-duplicate",
      label: "Duplicate clip",
      command: "edit.duplicate",
      onSelect: run(() => showingCopies(() => duplicateClips(clipId), reveal), "Failed to duplicate clip"),
    },
    {
      id: "arrangement-delete",
      label: "Delete clip",
      command: "edit.delete",
      danger: true,
      onSelect: run(() => deleteClips(clipId), "Failed to delete clip"),
    },
  ];
}

function laneItems(
  trackId: string | null,
  beat: number | null,
  { hasClipboard, warn, createClipAt }: ClipMenuContext,
): ContextMenuItem[] {
  // Compared with null so that beat 0 counts as a place. Both items are disabled without one,
  // which is what the assertions on track and beat rely on.
  const isPlaceKnown = Boolean(trackId) && beat !== null;
  return [
    {
      id: "arrangement-create",
      label: "Create clip here",
      disabled: !isPlaceKnown,
      onSelect: () => createClipAt(trackId!, beat!),
    },
    {
      id: "arrangement-paste",
      label: "Paste clip here",
      command: "edit.paste",
      disabled: !isPlaceKnown || !hasClipboard,
      onSelect: () => {
        pasteClips({ trackId, beat }).catch((error) => warn(error, "Failed to paste clip"));
      },
    },
  ];
}

function openClipView(clipId: string): void {
  const shell = shellStore.getState();
  batchAppViewUpdates(() => {
    chooseClip(clipId);
    shell.setWorkspaceFocusTarget("piano-roll");
    shell.setSelectedContextArea("piano-roll");
    shell.showDetailView("clip");
  });
}

export function chooseClip(clipId: string): void {
  // Has to come before the switch, as picks count only while the chosen clip is among them. With A
  // and B still picked but C chosen, choosing A clears the picks here; after a switch to A, they
  // would count again and the next command would take B along.
  leaveClipGroupFor(clipId);
  batchAppViewUpdates(() => {
    const clip = getAppView().entities.clips.get(clipId);
    if (clip) selectTrack(clip.trackId);
    selectionStore.getState().switchClip(clipId);
  });
}

async function renameClip(clip: ClipRecord, { clips }: ClipMenuContext): Promise<void> {
  // Names need to differ only within a track. The clip's own is left out, so confirming it
  // unchanged is no clash.
  const otherNames = [...clips.values()]
    .filter(({ id, trackId }) => trackId === clip.trackId && id !== clip.id)
    .map(({ name }) => name);
  const name = await requestRename({
    title: "Rename clip",
    label: "Clip name",
    initialValue: clip.name,
    validate: (wanted) =>
      checkDisplayNameAvailable(wanted, otherNames).ok ? null : `This track already has a clip named "${wanted}".`,
  });
  if (name === null) return;
  // The cursor goes there, and so do the next keys.
  chooseClip(clip.id);
  await applyClipUpdate(clip.id, { name });
}
