import type { HistoryDirection } from "@corvane/agent";
import { type AppView, batchAppViewUpdates, getAppView } from "../../appState/appView.ts";
import { restoreChosen } from "../../appState/chosen.ts";
import { chosenClipIdOf } from "../../appState/selectionSlice.ts";
import { shellStore } from "../../appState/shellSlice.ts";
import { isGoingByTab } from "../../keyboard/focusedElement.ts";
import type { HistoryEntry } from "../core/history/undoHistory.ts";
import { activateClip } from "./clips/openClip.ts";

/**
 * An undo leads back to what was chosen before the edit, or to what a drag has moved, and a redo to what was chosen after it:
 * anything else would be what the next Delete takes. `before` is what there was until the undo or redo.
 */
export function chooseAfterHistory(entry: HistoryEntry, direction: HistoryDirection, before: AppView): void {
  const { label, scope, chosenBefore, chosenAfter } = entry;
  if (label !== "arrangement" && label !== "note-edit") return;
  const isUndo = direction === "undo";
  const { tracks, clips } = getAppView().entities;
  // With another name, colour or instrument of a track, nothing has changed that could be chosen.
  if (hasSame(clips, before.entities.clips) && tracks.size === before.entities.tracks.size) return;
  // A drag chooses what it has moved, which is still there.
  const movedId = chosenAfter && chosenClipIdOf(chosenAfter);
  const moved = clips.get(movedId ?? "");
  const isMovedBack = moved !== undefined && before.entities.clips.get(moved.id) !== moved;
  const chosen = isUndo && !isMovedBack ? chosenBefore : chosenAfter;
  if (!chosen) return;

  const isTrackGone = [...before.entities.tracks.keys()].some((id) => !tracks.has(id));
  const clipId = chosenClipIdOf(before);
  // Whoever has gone on elsewhere than on a new track stays there.
  if (isUndo && isTrackGone && tracks.has(before.trackId) && (clipId === null || clips.has(clipId))) return;

  const isTrackBack = !before.entities.tracks.has(chosen.trackId) && (isUndo || chosenClipIdOf(chosen) === null);
  // Whoever went to the track list for a new track hadn't chosen any there, unless he is still there with Tab.
  const isClipBack = isUndo && isTrackGone && chosenClipIdOf(chosen) !== null;
  const areTracksMeant = isClipBack
    ? isGoingByTab() && shellStore.getState().areTracksMeant
    : isTrackBack || chosen.areTracksMeant;
  batchAppViewUpdates(() => {
    restoreChosen({
      ...chosen,
      clipOpenWithTrack: isTrackBack ? chosen.activeClipId : chosen.clipOpenWithTrack,
      areTracksMeant,
    });
    // A take may have gone into another clip than the open one.
    const notesOf = label === "note-edit" && scope?.clipId;
    if (notesOf && clips.has(notesOf) && getAppView().activeClipId !== notesOf) activateClip(notesOf);
  });
}

const hasSame = <Value>(one: ReadonlyMap<string, Value>, other: ReadonlyMap<string, Value>): boolean =>
  one === other || (one.size === other.size && [...one].every(([id, value]) => other.get(id) === value));
