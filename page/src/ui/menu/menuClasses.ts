/** The look of every menu of the page. A menu may set the style variable "--agent-pop-origin" to the corner it grows from. */
export const MENU_PANEL_CLASS = "agent-pop-in float menu";
/** Icon, shortcut and trailing icon of a row follow its hovered, focused and disabled state. */
export const MENU_ITEM_BASE_CLASS = "menu-item";
export const MENU_SECTION_LABEL_CLASS = "menu-label";
export const MENU_SEPARATOR_CLASS = "menu-line";
export const MENU_ITEM_ICON_CLASS = "menu-icon";
export const MENU_SHORTCUT_CLASS = "menu-shortcut";
/** A check mark, or the arrow of a submenu. */
export const MENU_TRAILING_ICON_CLASS = "menu-trailing-icon";

interface MenuItemLook {
  readonly tone?: "default" | "danger";
  readonly size?: "ui" | "chat";
  /** Shown as selected, or with its submenu open. */
  readonly active?: boolean;
}

export function menuItemClassName({ tone = "default", size = "ui", active = false }: MenuItemLook = {}): string {
  return [MENU_ITEM_BASE_CLASS, tone === "danger" && tone, size === "chat" && size, active && "active"]
    .filter(Boolean)
    .join(" ");
}
