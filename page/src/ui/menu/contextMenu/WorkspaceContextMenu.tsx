/*
 * Renders the workspace's context menu from the store's current request. The sections come first:
 * those of the clicked area's builder, then the global one. Their size decides the position, and
 * only a placed menu takes the focus. Rows and submenus share one selection handler and one
 * submenu state, and keys pressed in a submenu arrive here as well.
 */
import "./contextMenu.css";
import { type CSSProperties, type KeyboardEvent, useLayoutEffect, useMemo, useRef, useState } from "react";
import { useStore } from "zustand";
import type { StoreApi } from "zustand/vanilla";
import { shellStore } from "../../../appState/shellSlice.ts";
import { useHistoryAvailability } from "../../../project/core/history/historyAvailability.ts";
import { ThemedPortal } from "../../modal/ThemedPortal.tsx";
import { MENU_PANEL_CLASS, MENU_SECTION_LABEL_CLASS, MENU_SEPARATOR_CLASS } from "../menuClasses.ts";
import { activateMenuItem, focusOpenedMenu, handleMenuKeyNavigation } from "../menuItems.ts";
import { useDismissOnOutsidePress, useReturnFocus } from "../popupHooks.ts";
import { ContextMenuRow, ContextMenuRows } from "./ContextMenuRow.tsx";
import { type ContextMenuItem, type ContextMenuSection, contextMenuIcon } from "./contextMenuItems.ts";
import { buildGlobalSection } from "./globalSection.ts";
import { placeInWindow } from "./placeInWindow.ts";
import { SubmenuRow } from "./SubmenuRow.tsx";
import { useOpenSubmenu } from "./useOpenSubmenu.ts";
import type { ContextMenuRequest, ContextMenuState } from "./WorkspaceContextMenuProvider.tsx";

interface WorkspaceContextMenuProps {
  readonly state: StoreApi<ContextMenuState>;
  readonly closeMenu: () => void;
}

export function WorkspaceContextMenu({ state, closeMenu }: WorkspaceContextMenuProps) {
  const { menu, builders } = useStore(state);
  // Closing unmounts the menu, so position and open submenu start afresh next time. A new request
  // over an open menu keeps the component and changes only its props.
  return menu && <OpenContextMenu menu={menu} builders={builders} closeMenu={closeMenu} />;
}

interface OpenContextMenuProps extends Pick<WorkspaceContextMenuProps, "closeMenu"> {
  readonly menu: ContextMenuRequest;
  readonly builders: ContextMenuState["builders"];
}

function OpenContextMenu({ menu, builders, closeMenu }: OpenContextMenuProps) {
  const sections = useSections(menu, builders, closeMenu);
  const panel = useRef<HTMLDivElement>(null);
  useReturnFocus(true, panel);
  useDismissOnOutsidePress(true, closeMenu, [panel]);

  const [position, setPosition] = useState<{ left: number; top: number } | null>(null);
  // Other sections make the menu larger or smaller.
  useLayoutEffect(() => setPosition(placeInWindow(panel.current!, menu)), [menu, sections]);
  // Stays true once the menu is placed. Sections that change later therefore move the menu but
  // leave the focus on its row; only another request sets the focus again.
  const isPlaced = position !== null;
  // What is invisible can't take the focus. A menu that has moved begins anew.
  useLayoutEffect(() => {
    if (isPlaced) focusOpenedMenu(panel.current);
  }, [isPlaced, menu]);

  // Held here, not in the rows, so that opening one submenu replaces the one before it.
  const submenus = useOpenSubmenu();
  const hasIcons = sections.some((section) => section.items.some(contextMenuIcon));

  const row = {
    hasIcons,
    // Submenus get this handler too, so a choice inside one closes the whole menu. A disabled
    // item, or one with neither onSelect nor command, runs nothing and leaves the menu open.
    onSelect(item: ContextMenuItem) {
      if (activateMenuItem(item)) closeMenu();
    },
  };

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    // For a key from an open submenu the navigation answers false, because the nearest menu around
    // the target is another one. Enter and Space then go on to the click below, from either menu.
    if (handleMenuKeyNavigation(event) || (event.key !== "Enter" && event.key !== " ")) return;
    // Also keeps the browser from pressing the button once more.
    event.preventDefault();
    event.stopPropagation();
    // A click made by script has a detail of 0, by which SubmenuRow tells it from a pointer's.
    // When the panel itself has the focus, no row is chosen and nothing is clicked.
    if (event.target !== panel.current) (event.target as HTMLElement).click();
  }

  // Events of a portal still bubble through React's tree, so clicks are stopped at the panel
  // before they reach handlers above it. A right-click on the menu doesn't bring up the browser's
  // own.
  return (
    <ThemedPortal>
      <div
        ref={panel}
        role="menu"
        aria-label="Context menu"
        tabIndex={-1}
        data-testid="workspace-context-menu"
        data-positioned={isPlaced}
        className={`${MENU_PANEL_CLASS} popup scroll context-menu`}
        style={position ?? ({ left: menu.x, top: menu.y } satisfies CSSProperties)}
        onKeyDown={onKeyDown}
        onClick={(event) => event.stopPropagation()}
        onContextMenu={(event) => event.preventDefault()}
      >
        {sections.map(({ id, title, items }, index) => (
          // biome-ignore lint/a11y/useSemanticElements: a fieldset brings a frame and a layout of its own.
          <div key={id} role="group" aria-label={title}>
            {index > 0 && <hr className={MENU_SEPARATOR_CLASS} />}
            <div aria-hidden="true" className={MENU_SECTION_LABEL_CLASS}>
              {title}
            </div>
            <ContextMenuRows items={items}>
              {(item) =>
                item.submenu ? (
                  <SubmenuRow {...row} item={item} submenus={submenus} />
                ) : (
                  <ContextMenuRow {...row} item={item} />
                )
              }
            </ContextMenuRows>
          </div>
        ))}
      </div>
    </ThemedPortal>
  );
}

/** The sections of the area that the user is in, and those that every menu has. */
function useSections(
  menu: ContextMenuRequest,
  builders: ContextMenuState["builders"],
  closeMenu: () => void,
): readonly ContextMenuSection[] {
  const { area, payload } = menu;
  // An import that ends chooses its clips. With other items, the menu would have "Undo" where the pointer is.
  const isInArea = useMemo(() => shellStore.getState().selectedContextArea === menu.area, [menu]);
  const builder = isInArea ? builders.get(area) : undefined;
  // A builder registered anew while the menu is open rebuilds the area's items in place. Outside
  // the area there is no builder, and the global section stands alone.
  const own = useMemo(() => builder?.({ closeMenu, payload }) ?? [], [builder, closeMenu, payload]);
  const global = useGlobalSection();
  // The array has to stay the same between renders: the placing effect depends on it and sets
  // state, so a new array each time could render without end.
  return useMemo(() => [...own, global], [own, global]);
}

function useGlobalSection(): ContextMenuSection {
  const { canUndo, canRedo } = useHistoryAvailability();
  const arrangementViewVisible = shellStore.use.arrangementViewVisible();
  const detailPanelVisible = shellStore.use.detailPanelVisible();
  const tracksPanelVisible = shellStore.use.tracksPanelVisible();
  const rightPanelOpen = shellStore.use.rightPanelOpen();
  const viewMode = shellStore.use.viewMode();
  // The spread brings the actions, without subscribing to them; the subscribed values come after
  // it and win. A further value that a label depends on has to be subscribed to and listed as a
  // dependency, or an open menu would keep the old label.
  return useMemo(
    () =>
      buildGlobalSection({
        ...shellStore.getState(),
        arrangementViewVisible,
        detailPanelVisible,
        tracksPanelVisible,
        rightPanelOpen,
        viewMode,
        canUndo,
        canRedo,
      }),
    [arrangementViewVisible, detailPanelVisible, tracksPanelVisible, rightPanelOpen, viewMode, canUndo, canRedo],
  );
}
