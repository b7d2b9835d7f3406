import type { CommandId } from "@corvane/agent";
import type { KeyboardEvent as ReactKeyboardEvent } from "react";
import { dispatchCommand, isFocusMovedByKeys } from "../../keyboard/index.ts";

export const MENU_ITEM_SELECTOR = "[role=menuitem], [role=menuitemcheckbox], [role=menuitemradio], [role=option]";
export const MENU_CONTAINER_SELECTOR = "[role=menu], [role=listbox]";

/** The rows that can take the focus, in order. Those of an open submenu belong to the submenu, although they lie inside. */
export function listEnabledMenuItems(menu: Element): HTMLElement[] {
  return [...menu.querySelectorAll<HTMLElement>(MENU_ITEM_SELECTOR)].filter(
    (item) =>
      item.closest(MENU_CONTAINER_SELECTOR) === menu &&
      !item.hasAttribute("disabled") &&
      item.getAttribute("aria-disabled") !== "true",
  );
}

export function focusFirstMenuItem(menu: Element | null | undefined): void {
  if (menu) listEnabledMenuItems(menu)[0]?.focus();
}

/** By keyboard a menu opens on its first row, which under a pointer would look chosen. Other popups have no such row. */
export function focusOpenedMenu(popup: HTMLElement | null): void {
  const first = isFocusMovedByKeys() && popup?.role === "menu" ? listEnabledMenuItems(popup)[0] : undefined;
  (first ?? popup)?.focus({ preventScroll: true });
}

/** A menu of choices opens on the current one. */
export function focusCheckedOrFirstMenuItem(menu: Element | null | undefined): void {
  const items = menu ? listEnabledMenuItems(menu) : [];
  const checked = items.find((item) => item.getAttribute("aria-checked") === "true");
  (checked ?? items[0])?.focus({ preventScroll: true });
}

/** Moves the focus over a menu's rows, round and round. Answers whether the key was one of its own. */
export function handleMenuKeyNavigation(event: ReactKeyboardEvent<HTMLElement>): boolean {
  const menu = event.currentTarget;
  if ((event.target as Element).closest(MENU_CONTAINER_SELECTOR) !== menu) return false;
  const items = listEnabledMenuItems(menu);
  // Colors lie side by side. After a click, the menu itself has the focus.
  const from = event.target === menu ? items[0] : (event.target as Element);
  const key = (from?.matches(".swatch") && SIDEWAYS[event.key]) || event.key;
  const next = nextIndex(key, items.indexOf(document.activeElement as HTMLElement), items.length);
  if (next === undefined) return false;
  event.preventDefault();
  event.stopPropagation();
  items[next]!.focus();
  return true;
}

const SIDEWAYS: Readonly<Record<string, string>> = { ArrowRight: "ArrowDown", ArrowLeft: "ArrowUp" };

function nextIndex(key: string, current: number, count: number): number | undefined {
  if (count === 0) return undefined;
  if (key === "ArrowDown") return (current + 1) % count;
  if (key === "ArrowUp") return current <= 0 ? count - 1 : current - 1;
  if (key === "Home") return 0;
  if (key === "End") return count - 1;
  return undefined;
}

interface MenuEntry {
  readonly disabled?: boolean;
  /** Holds over a command beside it. */
  readonly onSelect?: () => void;
  readonly command?: CommandId;
}

/** Runs what was chosen. Answers whether there was anything to run, which is when the menu closes. */
export function activateMenuItem({ disabled, onSelect, command }: MenuEntry): boolean {
  if (disabled) return false;
  if (onSelect) {
    onSelect();
    return true;
  }
  if (!command) return false;
  void dispatchCommand(command);
  return true;
}
