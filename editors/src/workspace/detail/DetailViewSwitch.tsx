/*
 * Lets the user choose between the clip, the devices, both or the mixer, as a row of segments or,
 * where that has no room, as a menu. Both forms draw their choices from one table and report to
 * the same function, which goes through a keyboard command where the entry has one and sets the
 * mode in the shell store otherwise. What is marked as chosen is read back from the store's flags,
 * not kept here.
 */
import type { CommandId } from "@corvane/agent";
import { type DetailViewMode, detailViewModeOf, shellStore } from "@corvane/page/appState";
import { dispatchCommand } from "@corvane/page/keyboard";
import {
  formatCommandTitle,
  Icon,
  MENU_PANEL_CLASS,
  MENU_TRAILING_ICON_CLASS,
  menuItemClassName,
  SegmentedControl,
  ThemedPortal,
  useDismissOnOutsidePress,
  useMenuPanelKeyboard,
  usePopoverPosition,
} from "@corvane/page/ui";
import { useState } from "react";

interface DetailViewEntry {
  readonly value: DetailViewMode;
  readonly label: string;
  readonly title: string;
  /**
   * Without one, the title shows no shortcut and the choice goes straight to the shell store.
   */
  readonly command?: CommandId;
}

/**
 * The title row also measures these labels, so a longer one makes the switch collapse earlier. The
 * order is the one in which the arrow keys go through the views.
 */
export const DETAIL_VIEW_ENTRIES: readonly DetailViewEntry[] = [
  { value: "clip", label: "Clip", title: "Show Clip", command: "view.show-clip" },
  { value: "device", label: "Device", title: "Show Device", command: "view.show-device" },
  { value: "stacked", label: "Stacked", title: "Show Clip and Device" },
  { value: "mix", label: "Mix", title: "Show Mix", command: "view.show-mix" },
];

const titleOf = ({ command, title }: DetailViewEntry) => (command ? formatCommandTitle(command, title) : title);

/** Chooses what the detail panel shows. Collapsed, it is a menu. */
export function DetailViewSwitch({ collapsed = false }: { readonly collapsed?: boolean }) {
  // The store holds three flags and no mode, so the mode is worked out from them at each read.
  const mode = shellStore((shell) =>
    detailViewModeOf(shell.clipViewVisible, shell.deviceViewVisible, shell.mixViewVisible),
  );
  const isPanelShown = shellStore.use.detailPanelVisible();
  if (collapsed) return <LayoutMenu mode={mode} disabled={!isPanelShown} />;
  return (
    <SegmentedControl
      label="Detail Panel view"
      value={mode}
      disabled={!isPanelShown}
      options={DETAIL_VIEW_ENTRIES.map((entry) => ({
        value: entry.value,
        label: entry.label,
        title: isPanelShown ? titleOf(entry) : "Detail Panel is hidden",
      }))}
      onChange={chooseView}
    />
  );
}

function chooseView(mode: DetailViewMode): void {
  const command = DETAIL_VIEW_ENTRIES.find(({ value }) => value === mode)?.command;
  // A command may do more than set the mode, such as moving the focus into the view, so the two
  // branches aren't interchangeable.
  if (command) void dispatchCommand(command);
  else shellStore.getState().setDetailPanelViewMode(mode);
}

function LayoutMenu({ mode, disabled }: { readonly mode: DetailViewMode; readonly disabled: boolean }) {
  const [isOpen, setOpen] = useState(false);
  const onClose = () => setOpen(false);
  // The panel hangs by its right edge, so left and width are turned into a distance from the
  // window's right side: in a window 210 wide, left 100 and width 80 give 30.
  const { triggerRef, panelRef, top, left, width } = usePopoverPosition(isOpen, 0);
  // The trigger counts as inside. Otherwise a press on it would close the menu, and the click that
  // follows would open it again.
  useDismissOnOutsidePress(isOpen, onClose, [triggerRef, panelRef]);
  const { onKeyDown, closeAndRestoreFocus } = useMenuPanelKeyboard({ isOpen, panelRef, triggerRef, onClose });
  return (
    <>
      <button
        ref={triggerRef}
        type="button"
        className="pick"
        disabled={disabled}
        title={disabled ? "Detail Panel is hidden" : undefined}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <span>
          Layout: <b>{DETAIL_VIEW_ENTRIES.find(({ value }) => value === mode)?.label}</b>
        </span>
        <Icon name="chevron-down" size={12} />
      </button>
      {isOpen && (
        <ThemedPortal>
          <div
            ref={panelRef}
            role="menu"
            aria-label="Layout"
            tabIndex={-1}
            className={`${MENU_PANEL_CLASS} popup`}
            style={{ top, right: window.innerWidth - left - width }}
            onKeyDown={onKeyDown}
          >
            {DETAIL_VIEW_ENTRIES.map((entry) => (
              <button
                key={entry.value}
                type="button"
                role="menuitemradio"
                aria-checked={entry.value === mode}
                title={titleOf(entry)}
                tabIndex={-1}
                className={menuItemClassName()}
                onClick={() => {
                  chooseView(entry.value);
                  // After the choice, so the focus returns to the button once the view is on its
                  // way.
                  closeAndRestoreFocus();
                }}
              >
                <span className="grow cut">{entry.label}</span>
                {entry.value === mode && <Icon name="check" size={14} className={MENU_TRAILING_ICON_CLASS} />}
              </button>
            ))}
          </div>
        </ThemedPortal>
      )}
    </>
  );
}
