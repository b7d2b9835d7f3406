import type { CommandHandler } from "@corvane/agent";
import { selectionStore, shellStore } from "@corvane/page/appState";
import { refusedCopies, registerFocusSurface, type SurfaceCommands, unlessHeld } from "@corvane/page/keyboard";
import { duplicateTracks, readCursorPlace } from "@corvane/page/project/edit";
import { getSelectedTrackIds, resolveGestureTrackIds } from "@corvane/page/project/read";
import { useLatest } from "@corvane/page/ui";
import { useEffect } from "react";
import {
  FAILED_COPY_MESSAGE,
  noteFailedCopy,
  readCopiedNotes,
  takeFailedCopy,
} from "../../pianoRoll/commands/copiedNotes.ts";
import { pasteNotesInto, requireNoHiddenNotes } from "../../pianoRoll/commands/shownRoll.ts";
import { runWaitingAudioClipEdits } from "../clips/AudioClipEditQueue.ts";
import { readChosenClipId } from "../clips/chosenClip.ts";
import { clearClipGroup } from "../clips/clipGroup.ts";
import {
  copyClips,
  cutClips,
  deleteClips,
  duplicateClips,
  pasteClips,
  pickedClipIds,
  showingCopies,
} from "../clips/clipGroupEdits.ts";
import type { ArrangementCommandsHost } from "../view/arrangementParts.ts";
import { createEmptyClip } from "./createEmptyClip.ts";
import { moveArrangementCursor } from "./moveArrangementCursor.ts";

/** While the arrangement has the focus, the shortcuts for editing act on its tracks and clips. */
export function useArrangementEditCommands(host: ArrangementCommandsHost): void {
  const overrides = useLatest(arrangementEditCommands(host));
  useEffect(() => registerFocusSurface("arrangement", overrides), [overrides]);
  useEffect(() => refusedCopies.on(noteFailedCopy), []);
}

export function arrangementEditCommands(host: ArrangementCommandsHost): SurfaceCommands<"arrangement"> {
  const { cancelClipDrag, readGridBeats, readTabbedTrackId, reveal, revealClips, goTo } = host;
  const readTrackId = () => readTabbedTrackId() ?? selectionStore.getState().trackId;
  const moveCursor = (way: Parameters<typeof moveArrangementCursor>[0]) =>
    unlessHeld(() => {
      const cursor = moveArrangementCursor(way, readGridBeats(), readTrackId());
      if (!cursor) return "pass";
      goTo(cursor);
      return undefined;
    });
  /** Whoever has scrolled away from the chosen clip sees what goes. */
  const removing = (remove: (clipId: string) => Promise<void>) =>
    unlessHeld(
      onChosenClip((clipId) => {
        revealClips(pickedClipIds(clipId));
        return remove(clipId);
      }),
    );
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
    "edit.duplicate": unlessHeld(() => {
      const trackId = readTrackId();
      if (trackId && shellStore.getState().areTracksMeant) {
        runWaitingAudioClipEdits();
        // One that was only reached with Tab is selected first: an undo leads back to it.
        return finish(duplicateTracks(resolveGestureTrackIds(trackId)));
      }
      return onChosenClip((clipId) => showingCopies(() => duplicateClips(clipId), reveal))();
    }),
    "edit.copy": requireChosen(unlessHeld(onChosenClip(copyClips))),
    "edit.cut": requireChosen(removing(cutClips)),
    "edit.delete": removing(deleteClips),
    // Of notes and clips, those that were copied last.
    "edit.paste": unlessHeld(() => {
      if (takeFailedCopy()) throw new Error(FAILED_COPY_MESSAGE);
      return readCopiedNotes() ? pasteNotesInto(readChosenClipId()) : finish(showingCopies(pasteClips, reveal));
    }),
    "edit.insert": unlessHeld(() => {
      const cursor = readCursorPlace();
      return cursor ? finish(createEmptyClip(cursor.trackId, cursor.beat)) : "pass";
    }),
  };
}

const TRACK_MESSAGE = "A track is chosen, and no clip. Duplicate or delete the track in its menu.";

const onChosenClip = (edit: (clipId: string) => unknown) => (): ReturnType<CommandHandler> => {
  const clipId = readChosenClipId();
  if (!clipId) {
    // Nothing would be copied, and the next paste would be of what was copied before.
    if (getSelectedTrackIds().length > 0 && shellStore.getState().areTracksMeant) throw new Error(TRACK_MESSAGE);
    return "pass";
  }
  requireNoHiddenNotes();
  return finish(edit(clipId));
};

/** Whoever copies nothing would paste what was copied before that. */
const requireChosen =
  (command: CommandHandler): CommandHandler =>
  (context) => {
    noteFailedCopy();
    const outcome = command(context);
    const isCopyLeft = selectionStore.getState().arrangementClipboard !== null || readCopiedNotes();
    if (outcome === "pass" && isCopyLeft) throw new Error("Nothing was copied: no clip is chosen.");
    return outcome;
  };

/** Ends with the edit, and answers nothing of it: an answer would say how the key goes on. */
async function finish(edit: unknown): Promise<void> {
  await edit;
}
