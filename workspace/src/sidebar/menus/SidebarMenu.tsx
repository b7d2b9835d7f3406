/*
 * Provides the panel and the entries that the sidebar's menus are built from. A menu exists only
 * while its parent renders it, so closing means calling onClose and being unmounted. The panel is
 * first placed at the anchor's point, then takes the focus.
 */
import {
  type AnchorPoint,
  focusCheckedOrFirstMenuItem,
  handleMenuKeyNavigation,
  Icon,
  type IconName,
  MENU_ITEM_ICON_CLASS,
  MENU_PANEL_CLASS,
  menuItemClassName,
  ThemedPortal,
  useAnchoredMenuPosition,
  useDismissOnOutsidePress,
  useReturnFocus,
} from "@corvane/page/ui";
import { type ComponentProps, type ReactNode, useLayoutEffect, useRef } from "react";

export interface MenuAnchor {
  readonly point: AnchorPoint;
  /** The button that opened it and closes it again. */
  readonly trigger?: HTMLElement;
}

const GAP_PX = 4;

/**
 * Gives a point in viewport coordinates: a button at left 20 with its bottom at 100 yields x 20, y
 * 104.
 */
export function anchorBelow(trigger: HTMLElement): MenuAnchor {
  const { left, bottom } = trigger.getBoundingClientRect();
  return { trigger, point: { x: left, y: bottom + GAP_PX } };
}

interface SidebarMenuProps {
  readonly label: string;
  readonly anchor: MenuAnchor;
  readonly testId?: string;
  readonly onClose: () => void;
  readonly children: ReactNode;
}

export function SidebarMenu({ label, anchor, testId, onClose, children }: SidebarMenuProps) {
  const menu = useRef<HTMLDivElement>(null);
  useReturnFocus(true, menu);
  const position = useAnchoredMenuPosition(menu, anchor.point);
  // The trigger is listed beside the menu because its click closes the menu already. Were its
  // press dismissed as an outside one, the click after it would open the menu again.
  useDismissOnOutsidePress(true, onClose, [menu, { current: anchor.trigger ?? null }]);
  const isVisible = position.visibility !== "hidden";
  // A hidden element can't take the focus, so this waits until the position makes the panel
  // visible.
  useLayoutEffect(() => {
    if (isVisible) focusCheckedOrFirstMenuItem(menu.current);
  }, [isVisible]);
  return (
    <ThemedPortal>
      <div
        ref={menu}
        role="menu"
        aria-label={label}
        tabIndex={-1}
        data-testid={testId}
        className={`${MENU_PANEL_CLASS} popup sidebar-menu`}
        style={position}
        onKeyDown={handleMenuKeyNavigation}
        onContextMenu={(event) => {
          // Keeps the browser's own menu away. React events also bubble out of a portal to the
          // component's ancestors, so a handler for right clicks there would otherwise run too.
          event.preventDefault();
          event.stopPropagation();
        }}
      >
        {children}
      </div>
    </ThemedPortal>
  );
}

interface SidebarMenuItemProps extends Pick<ComponentProps<"button">, "disabled" | "onClick"> {
  readonly icon: IconName;
  readonly label: string;
  readonly danger?: boolean;
  readonly testId?: string;
}

/**
 * The rest is spread first, so that it can't override the type, role or tabIndex set after it.
 */
export function SidebarMenuItem({ icon, label, danger, testId, ...rest }: SidebarMenuItemProps) {
  return (
    <button
      {...rest}
      type="button"
      role="menuitem"
      tabIndex={-1}
      data-testid={testId}
      className={menuItemClassName({ tone: danger ? "danger" : "default" })}
    >
      <Icon name={icon} size={14} className={MENU_ITEM_ICON_CLASS} />
      <span className="cut">{label}</span>
    </button>
  );
}
