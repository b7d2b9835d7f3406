/*
 * Shows a button that opens a popup menu for adding or importing tracks. The parent owns the open
 * state, so each opening and closing goes through `onOpenChange`. The position, the outside press
 * and the return of focus all depend on that state and on the refs of the button and the panel.
 */
import { sessionStore } from "@corvane/page/session";
import {
  Button,
  handleMenuKeyNavigation,
  MENU_PANEL_CLASS,
  MENU_SEPARATOR_CLASS,
  Spinner,
  ThemedPortal,
  useDismissOnOutsidePress,
  usePopoverPosition,
  useReturnFocus,
} from "@corvane/page/ui";
import { MenuRow } from "../headers/MenuRow.tsx";
import type { NewTrackActions } from "./useArrangementNewTrackActions.ts";

/**
 * Used for placing the panel as well as for its style, so that the computed position fits the
 * width that is drawn.
 */
const MENU_WIDTH = 180;

interface NewTrackMenuProps {
  readonly actions: NewTrackActions;
  readonly isOpen: boolean;
  readonly onOpenChange: (isOpen: boolean) => void;
}

export function NewTrackMenu({ actions, isOpen, onOpenChange }: NewTrackMenuProps) {
  const { isAudioImporting, isUploading } = actions;
  const isImporting = isAudioImporting || isUploading;
  const hasProject = sessionStore.use.projectId() !== "";
  const { triggerRef, panelRef, top, left } = usePopoverPosition(isOpen, MENU_WIDTH);
  const close = () => onOpenChange(false);
  const returnFocus = useReturnFocus(isOpen, panelRef);
  // The trigger counts as inside. Otherwise a press on it would close the menu, and the click that
  // follows would open it again.
  useDismissOnOutsidePress(isOpen, close, [triggerRef, panelRef]);
  // Wraps an action as a handler for a row. Focus goes back first, then the menu closes, and the
  // action runs last, so a change of focus that it makes isn't undone by the menu.
  const choose = (action: () => unknown) => () => {
    returnFocus();
    close();
    void action();
  };
  return (
    <>
      <Button
        ref={triggerRef}
        variant="ghost"
        size="toolbar"
        disabled={!hasProject}
        icon={isImporting ? undefined : "plus"}
        aria-busy={isImporting}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => onOpenChange(!isOpen)}
      >
        {isImporting && <Spinner />}
        New track
      </Button>
      {isOpen && (
        <ThemedPortal>
          <div
            ref={panelRef}
            role="menu"
            aria-label="New track"
            tabIndex={-1}
            className={`${MENU_PANEL_CLASS} popup`}
            style={{ top, left, width: MENU_WIDTH }}
            onKeyDown={handleMenuKeyNavigation}
          >
            <MenuRow icon="music" label="MIDI track" onSelect={choose(actions.createMidiTrack)} />
            <MenuRow icon="audio-waveform" label="Audio track" onSelect={choose(actions.createAudioTrack)} />
            <hr className={MENU_SEPARATOR_CLASS} />
            <MenuRow
              icon="upload"
              label={isAudioImporting ? "Importing audio…" : "Import audio"}
              disabled={isAudioImporting}
              onSelect={choose(actions.importAudio)}
            />
            <MenuRow
              icon="upload"
              label={isUploading ? "Importing MIDI…" : "Import MIDI"}
              disabled={isUploading}
              onSelect={choose(actions.importMidi)}
            />
          </div>
        </ThemedPortal>
      )}
    </>
  );
}
