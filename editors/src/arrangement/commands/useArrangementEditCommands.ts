import type { CommandHandler } from "@corvane/agent";
import { selectionStore, shellStore } from "@corvane/page/appState";
import { registerFocusSurface, type SurfaceCommands } from "@corvane/page/keyboard";
import { duplicateTracks, readCursorPlace } from "@corvane/page/project/edit";
import { getSelectedTrackIds } from "@corvane/page/project/read";
import { useLatest } from "@corvane/page/ui";
import { useEffect } from "react";
import { findNotesToPaste } from "../../pianoRoll/commands/copiedNotes.ts";
import { runWaitingAudioClipEdits } from "../clips/AudioClipEditQueue.ts";
import { readChosenClipId } from "../clips/chosenClip.ts";
import { clearClipGroup } from "../clips/clipGroup.ts";
import {
  copyClips,
  cutClips,
  deleteClips,
  duplicateClips,
  pasteClips,
  showingCopies,
} from "../clips/clipGroupEdits.ts";
import type { ArrangementCommandsHost } from "../view/arrangementParts.ts";
import { createEmptyClip } from "./createEmptyClip.ts";
import { moveArrangementCursor } from "./moveArrangementCursor.ts";

/** While the arrangement has the focus, the shortcuts for editing act on its tracks and clips. */
export function useArrangementEditCommands(host: ArrangementCommandsHost): void {
  const overrides = useLatest(arrangementEditCommands(host));
  useEffect(() => registerFocusSurface("arrangement", overrides), [overrides]);
}

export function arrangementEditCommands(host: ArrangementCommandsHost): SurfaceCommands<"arrangement"> {
  const { cancelClipDrag, readGridBeats, readTabbedTrackId, reveal, goTo } = host;
  const readTrackId = () => readTabbedTrackId() ?? selectionStore.getState().trackId;
  const moveCursor = (way: Parameters<typeof moveArrangementCursor>[0]) => () => {
    const cursor = moveArrangementCursor(way, readGridBeats(), readTrackId());
    if (!cursor) return "pass";
    goTo(cursor);
    return undefined;
  };
  return {
    "notes.move-left": moveCursor("left"),
    "notes.move-right": moveCursor("right"),
    "notes.move-up": moveCursor("up"),
    "notes.move-down": moveCursor("down"),
    "edit.deselect": () => {
      if (cancelClipDrag()) return undefined;
      clearClipGroup();
      selectionStore.getState().switchClip(null);
      return undefined;
    },
    "edit.duplicate": () => {
      const trackId = readTrackId();
      if (trackId && shellStore.getState().areTracksMeant) {
        runWaitingAudioClipEdits();
        const selected = getSelectedTrackIds();
        return finish(duplicateTracks(selected.includes(trackId) ? selected : [trackId]));
      }
      const clipId = readChosenClipId();
      return clipId ? finish(showingCopies(() => duplicateClips(clipId), reveal)) : "pass";
    },
    "edit.copy": onChosenClip(copyClips),
    "edit.cut": onChosenClip(cutClips),
    "edit.delete": onChosenClip(deleteClips),
    "edit.paste": () => {
      // Notes go into the chosen clip: an earlier copied one would take its place.
      const pasteNotes = readChosenClipId() ? findNotesToPaste() : null;
      return pasteNotes ? pasteNotes() : finish(showingCopies(pasteClips, reveal));
    },
    "edit.insert": () => {
      const cursor = readCursorPlace();
      return cursor ? finish(createEmptyClip(cursor.trackId, cursor.beat)) : "pass";
    },
  };
}

const onChosenClip =
  (edit: (clipId: string) => unknown): CommandHandler =>
  () => {
    const clipId = readChosenClipId();
    return clipId ? finish(edit(clipId)) : "pass";
  };

/** Ends with the edit, and answers nothing of it: an answer would say how the key goes on. */
async function finish(edit: unknown): Promise<void> {
  await edit;
}
