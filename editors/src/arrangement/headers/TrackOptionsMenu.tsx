/*
 * Shows the button that opens a track's menu, and the menu itself in a portal, placed so that it
 * stays inside the window. Rows that act on the track go through one wrapper that gives the focus
 * back, closes the menu and then runs the action. The color row is different: it unfolds a palette
 * inside the open menu, and the height reckoned for the placement grows with it.
 */
import { setTrackColor } from "@corvane/page/project/edit";
import { TRACK_PALETTE_SIZE, wrapPaletteIndex } from "@corvane/page/theme";
import {
  formatCommandShortcut,
  handleMenuKeyNavigation,
  IconButton,
  MENU_PANEL_CLASS,
  MENU_SEPARATOR_CLASS,
  ThemedPortal,
  useDismissOnOutsidePress,
  usePopoverPosition,
  useReturnFocus,
} from "@corvane/page/ui";
import { isAudioTrack, type TrackRecord } from "@corvane/project-ops";
import { useState } from "react";
import { MenuRow } from "./MenuRow.tsx";
import { useTrackActions } from "./trackActions.ts";

/**
 * In pixels. The menu's right edge is meant to lie 20 right of the popover's left: with a left of
 * 300 it starts at 300 + 20 - 224 = 96 and ends at 320. With a left of 100 the sum is -104, so the
 * margin of 8 is taken instead.
 */
const [MENU_WIDTH, BUTTON_WIDTH, WINDOW_MARGIN] = [224, 20, 8];

interface TrackOptionsMenuProps {
  readonly track: TrackRecord;
  readonly onRename: () => void;
}

export function TrackOptionsMenu({ track, onRename }: TrackOptionsMenuProps) {
  const { id: trackId, name } = track;
  const [isOpen, setOpen] = useState(false);
  const [isPaletteOpen, setPaletteOpen] = useState(false);
  const actions = useTrackActions("TrackItem");
  const { triggerRef, panelRef, top, left } = usePopoverPosition(isOpen, MENU_WIDTH);
  // Folds the palette too, or the next opening would start with it unfolded.
  function close() {
    setOpen(false);
    setPaletteOpen(false);
  }
  const returnFocus = useReturnFocus(isOpen, panelRef);
  // The button counts as inside. Otherwise a press on it would close the menu as an outside press,
  // and the click that follows would open it again.
  useDismissOnOutsidePress(isOpen, close, [triggerRef, panelRef]);
  // The action comes last, so that what it opens, such as the name field, can take the focus after
  // it has been given back. The color row doesn't use this, because the menu must stay open for
  // the palette.
  const choose = (action: () => void) => () => {
    returnFocus();
    close();
    action();
  };
  return (
    <>
      <IconButton
        ref={triggerRef}
        size="row"
        icon="ellipsis"
        className="track-extra"
        label={`${name} options`}
        title="Track options"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => (isOpen ? close() : setOpen(true))}
      />
      {isOpen && (
        <ThemedPortal>
          <div
            ref={panelRef}
            role="menu"
            aria-label={`${name} actions`}
            tabIndex={-1}
            className={`${MENU_PANEL_CLASS} popup scroll`}
            style={{
              width: MENU_WIDTH,
              left: Math.max(WINDOW_MARGIN, left + BUTTON_WIDTH - MENU_WIDTH),
              // A track near the window's lower edge still shows its whole menu.
              top: `max(${WINDOW_MARGIN}px, min(${top}px, 100vh - ${menuHeight(track, isPaletteOpen) + WINDOW_MARGIN}px))`,
            }}
            onKeyDown={handleMenuKeyNavigation}
            onContextMenu={(event) => event.preventDefault()}
          >
            <MenuRow icon="pencil" label="Rename track" onSelect={choose(onRename)} />
            <MenuRow
              icon="copy"
              label="Duplicate track"
              shortcut={formatCommandShortcut("edit.duplicate")}
              onSelect={choose(() => actions.duplicate(trackId))}
            />
            <MenuRow
              icon="palette"
              label="Change color"
              isExpanded={isPaletteOpen}
              onSelect={() => setPaletteOpen(!isPaletteOpen)}
            />
            {isPaletteOpen && (
              <div className="track-palette">
                {Array.from({ length: TRACK_PALETTE_SIZE }, (_, index) => (
                  <button
                    key={`color-${index + 1}`}
                    type="button"
                    role="menuitemradio"
                    tabIndex={-1}
                    className="swatch"
                    aria-checked={index === wrapPaletteIndex(track.colorIndex)}
                    aria-label={`Color ${index + 1}`}
                    title={`Color ${index + 1}`}
                    style={{ background: `rgb(var(--track-${index}))` }}
                    onClick={choose(() => void setTrackColor(trackId, index))}
                  />
                ))}
              </div>
            )}
            <hr className={MENU_SEPARATOR_CLASS} />
            {!isAudioTrack(track) && (
              <MenuRow
                icon="download"
                label="Download MIDI"
                onSelect={choose(() => actions.downloadMidi(trackId, name))}
              />
            )}
            <MenuRow icon="audio-waveform" label="Bounce track…" onSelect={choose(() => actions.bounce(trackId))} />
            <hr className={MENU_SEPARATOR_CLASS} />
            <MenuRow icon="trash-2" label="Delete track" danger onSelect={choose(() => actions.remove(trackId))} />
          </div>
        </ThemedPortal>
      )}
    </>
  );
}

/**
 * Pixels for one menu row, for the unfolded palette, and for the separators and padding together.
 */
const [ROW, PALETTE, FRAME] = [28, 28, 28];
/**
 * An audio track has one row fewer, as it has no MIDI to download. Six rows give 6 * 28 + 28 =
 * 196, or 224 with the palette, so in a window 800 high the closed-palette menu starts at 596 at
 * the lowest. A row added to the menu must be counted here too.
 */
const menuHeight = (track: TrackRecord, isPaletteOpen: boolean): number =>
  (isAudioTrack(track) ? 5 : 6) * ROW + (isPaletteOpen ? PALETTE : 0) + FRAME;
