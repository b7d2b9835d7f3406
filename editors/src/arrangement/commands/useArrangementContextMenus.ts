import { getAppView, selectionStore, shellStore } from "@corvane/page/appState";
import { bringCursorToChosenClip } from "@corvane/page/project/edit";
import { resolveGestureTrackIds } from "@corvane/page/project/read";
import { useLatest } from "@corvane/page/ui";
import {
  type ContextMenuBuilder,
  useContextMenuArea,
  useWorkspaceContextMenu,
} from "@corvane/page/ui/menu/contextMenu";
import { type MouseEvent, useCallback } from "react";
import { showKeysOfNotes } from "../../workspace/focusEditor.ts";
import { type ClipMenuPayload, chooseClip, clipContextMenuSections } from "../clips/clipContextMenu.ts";
import { useTrackActions } from "../headers/trackActions.ts";
import { takeKeys } from "../takeKeys.ts";
import { useWarning } from "../useWarning.ts";
import type { ArrangementCommands, ArrangementCommandsHost } from "../view/arrangementParts.ts";
import { createEmptyClip } from "./createEmptyClip.ts";
import { buildTracksMenuSections } from "./tracksMenu.ts";
import type { NewTrackActions } from "./useArrangementNewTrackActions.ts";

/** The menus of a right-click in the lanes and in the track list. */
export function useArrangementContextMenus(
  newTracks: NewTrackActions,
  reveal: ArrangementCommandsHost["reveal"],
): Pick<ArrangementCommands, "handleArrangementContextMenu" | "handleTracksContextMenu"> {
  const warn = useWarning();
  const { openMenu } = useWorkspaceContextMenu();
  const latest = useLatest({ newTracks, actions: useTrackActions("DawWorkspace") });

  const buildClipMenu = useCallback<ContextMenuBuilder>(
    ({ payload }) => {
      const { arrangementCursor, arrangementClipboard, trackId } = selectionStore.getState();
      return clipContextMenuSections({
        payload: payload as ClipMenuPayload | undefined,
        cursor: arrangementCursor,
        selectedTrackId: trackId || null,
        clips: getAppView().entities.clips,
        hasClipboard: arrangementClipboard !== null,
        warn,
        reveal,
        createClipAt: (...place) => {
          createEmptyClip(...place).catch((error) => warn(error, "Failed to create clip"));
        },
        // By then the menu has handed the focus back.
        goOnInNotes: () => void requestAnimationFrame(showKeysOfNotes),
      });
    },
    [warn, reveal],
  );
  useContextMenuArea("arrangement", buildClipMenu);

  const buildTracksMenu = useCallback<ContextMenuBuilder>(
    ({ payload }) => {
      const { newTracks, actions } = latest.current;
      return buildTracksMenuSections({ clickedTrackId: payload as string | undefined, newTracks, actions, warn });
    },
    [latest, warn],
  );
  useContextMenuArea("tracks", buildTracksMenu);

  const openAt = useCallback(
    (area: "arrangement" | "tracks", event: MouseEvent, payload?: unknown) => {
      event.preventDefault();
      event.stopPropagation();
      // Its items are there only for the area that the user is in.
      shellStore.setState({ selectedContextArea: area });
      openMenu({ area, x: event.clientX, y: event.clientY, payload });
    },
    [openMenu],
  );
  return {
    handleArrangementContextMenu: useCallback(
      (event, payload) => {
        if (isInPopup(event)) return;
        const clipId = (payload as ClipMenuPayload | undefined)?.clipId;
        if (clipId) {
          // As after a click: the next keys are meant for it.
          chooseClip(clipId);
          bringCursorToChosenClip();
          takeKeys("arrangement");
        }
        openAt("arrangement", event, payload);
      },
      [openAt],
    ),
    handleTracksContextMenu: useCallback(
      (event, trackId) => {
        if (isInPopup(event)) return;
        // As with the track's other menu: another track is chosen by it.
        if (trackId) resolveGestureTrackIds(trackId);
        openAt("tracks", event, trackId);
      },
      [openAt],
    ),
  };
}

/** What is pressed in a menu or picker that was opened from here arrives here too. */
const isInPopup = ({ currentTarget, target }: MouseEvent) => !currentTarget.contains(target as Node);
