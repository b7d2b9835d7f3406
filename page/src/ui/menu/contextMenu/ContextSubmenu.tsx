/*
 * Shows a submenu as a panel in a portal of its own, beside the row that opened it. The first
 * render has no position; a layout effect measures panel and row, and the render after it carries
 * the result, from which point the panel may take the focus. Swatches and ordinary rows both hand
 * the chosen item to the outer menu's handler. Enter and Space aren't handled here but bubble
 * through React's tree to the outer menu, which clicks the focused element.
 */
import { type KeyboardEvent, type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { ThemedPortal } from "../../modal/ThemedPortal.tsx";
import { MENU_PANEL_CLASS } from "../menuClasses.ts";
import { focusOpenedMenu, handleMenuKeyNavigation } from "../menuItems.ts";
import { useReturnFocus } from "../popupHooks.ts";
import { POPUP_GAP_PX, POPUP_VIEWPORT_MARGIN_PX } from "../popupPlacement.ts";
import { ContextMenuRow, ContextMenuRows, describeContextMenuItem } from "./ContextMenuRow.tsx";
import { type ContextMenuItem, contextMenuIcon, isSwatchGrid } from "./contextMenuItems.ts";
import { placeInWindow } from "./placeInWindow.ts";

interface ContextSubmenuProps {
  readonly label: string;
  readonly items: readonly ContextMenuItem[];
  /** The row that it belongs to. */
  readonly parent: RefObject<HTMLElement | null>;
  /** It was opened with a key or a click, not just under the pointer. */
  readonly takesFocus: boolean;
  readonly onSelect: (item: ContextMenuItem) => void;
  readonly onClose: () => void;
  readonly onPointerMove: () => void;
}

export function ContextSubmenu(props: ContextSubmenuProps) {
  const { label, items, parent, takesFocus, onSelect, onClose, onPointerMove } = props;
  const panel = useRef<HTMLDivElement>(null);
  const [position, setPosition] = useState<{ left: number; top: number } | null>(null);
  useReturnFocus(true, panel);
  // Measured once per opening, as the parent ref is the same object on each render. A row that
  // moves later doesn't take the submenu with it.
  useLayoutEffect(() => setPosition(placeBeside(panel.current!, parent.current!)), [parent]);
  const isPlaced = position !== null;
  useEffect(() => {
    // Under a mere pointer the focus stays where it was. A later click or ArrowRight on the row
    // turns takesFocus to true, and the effect runs again for the same panel.
    if (isPlaced && takesFocus) focusOpenedMenu(panel.current);
  }, [isPlaced, takesFocus]);

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    // True for each swatch but the first. ArrowLeft goes from the second swatch to the first, and
    // from there, as from an ordinary row, it closes the submenu.
    const isBesideAnother = (event.target as Element).matches(".swatch + .swatch");
    if (event.key !== "ArrowLeft" || isBesideAnother) return void handleMenuKeyNavigation(event);
    event.preventDefault();
    event.stopPropagation();
    // This only schedules a render, so the panel is still mounted while the row takes the focus.
    onClose();
    parent.current?.focus();
  }

  return (
    <ThemedPortal>
      <div
        ref={panel}
        role="menu"
        aria-label={label}
        tabIndex={-1}
        data-workspace-context-submenu="true"
        data-positioned={isPlaced}
        className={`${MENU_PANEL_CLASS} popup scroll context-menu context-submenu`}
        style={position ?? undefined}
        onKeyDown={onKeyDown}
        onPointerMove={onPointerMove}
      >
        {isSwatchGrid(items) ? (
          <div className="context-menu-swatches">
            {items.map((item) => (
              <button
                key={item.id}
                {...describeContextMenuItem(item)}
                aria-label={item.label}
                title={item.label}
                className="swatch"
                style={{ background: item.swatchColor }}
                onClick={() => onSelect(item)}
              />
            ))}
          </div>
        ) : (
          <ContextMenuRows items={items}>
            {(item) => <ContextMenuRow item={item} hasIcons={items.some(contextMenuIcon)} onSelect={onSelect} />}
          </ContextMenuRows>
        )}
      </div>
    </ThemedPortal>
  );
}

/** To the right of its row, or to the left where the window ends. */
function placeBeside(popup: HTMLElement, row: HTMLElement) {
  const { left, right, top } = row.getBoundingClientRect();
  // With a gap of 4, a margin of 10 and a window of 1440, a panel 220 wide fits beside a row that
  // ends at 1200 (1424 <= 1430), but not at 1210 (1434). The layout width counts, as the panel may
  // still be growing.
  const fits = right + POPUP_GAP_PX + popup.offsetWidth <= window.innerWidth - POPUP_VIEWPORT_MARGIN_PX;
  const x = fits ? right + POPUP_GAP_PX : left - popup.offsetWidth - POPUP_GAP_PX;
  return placeInWindow(popup, { x, y: top - POPUP_GAP_PX });
}
