import type { CommandHandler } from "@corvane/agent";
import { getAppView, selectionStore, shellStore } from "@corvane/page/appState";
import { type FocusSurfaceOverrides, registerFocusSurface } from "@corvane/page/keyboard";
import { duplicateTrack } from "@corvane/page/project/edit";
import { useLatest } from "@corvane/page/ui";
import { useEffect } from "react";
import { clearClipGroup } from "../clips/clipGroup.ts";
import { copyClips, cutClips, deleteClips, duplicateClips, pasteClips } from "../clips/clipGroupEdits.ts";
import type { ArrangementCommandsHost } from "../view/arrangementParts.ts";
import { createEmptyClip } from "./createEmptyClip.ts";

/** While the arrangement has the focus, the shortcuts for editing act on its tracks and clips. */
export function useArrangementEditCommands(host: ArrangementCommandsHost): void {
  const overrides = useLatest(arrangementEditCommands(host));
  useEffect(() => registerFocusSurface("arrangement", overrides), [overrides]);
}

export function arrangementEditCommands({ cancelClipDrag }: ArrangementCommandsHost): FocusSurfaceOverrides {
  return {
    "edit.deselect": () => {
      if (cancelClipDrag()) return undefined;
      clearClipGroup();
      selectionStore.getState().switchClip(null);
      return undefined;
    },
    "edit.duplicate": () => {
      const { trackId, activeClipId } = selectionStore.getState();
      if (trackId && shellStore.getState().selectedContextArea === "tracks") return finish(duplicateTrack(trackId));
      return activeClipId ? finish(duplicateClips(activeClipId)) : "pass";
    },
    "edit.copy": onActiveClip(copyClips),
    "edit.cut": onActiveClip(cutClips),
    "edit.delete": onActiveClip(deleteClips),
    "edit.paste": () => finish(pasteClips()),
    "edit.insert": () => {
      const { arrangementCursor: cursor, entities } = getAppView();
      // It may still point at a track that was deleted, or of the project that was open before.
      return cursor && entities.tracks.has(cursor.trackId)
        ? finish(createEmptyClip(cursor.trackId, cursor.beat))
        : "pass";
    },
  };
}

const onActiveClip =
  (edit: (clipId: string) => unknown): CommandHandler =>
  () => {
    const { activeClipId } = selectionStore.getState();
    return activeClipId ? finish(edit(activeClipId)) : "pass";
  };

/** Ends with the edit, and answers nothing of it: an answer would say how the key goes on. */
async function finish(edit: unknown): Promise<void> {
  await edit;
}
