/*
 * Offers the system setting and the known themes as a submenu of radio items. The list is built
 * once when the module loads, while the checked item follows the theme context, so a click shows
 * its mark as soon as the context changes.
 */
import type { ThemePreference } from "@corvane/agent";
import { AGENT_THEMES, useAgentTheme } from "@corvane/page/theme";
import {
  Icon,
  type IconName,
  MENU_ITEM_ICON_CLASS,
  MENU_TRAILING_ICON_CLASS,
  MenuSubmenuItem,
  menuItemClassName,
} from "@corvane/page/ui";

/**
 * System comes first and has its own icon, as it has no base. A theme with a light base gets the
 * sun, one with another base the moon.
 */
const THEMES: readonly { readonly id: ThemePreference; readonly name: string; readonly icon: IconName }[] = [
  { id: "system", name: "System", icon: "monitor" },
  ...AGENT_THEMES.map(({ id, name, base }) => ({ id, name, icon: base === "light" ? "sun" : "moon" }) as const),
];

/** Stays open, so that one can look at several. */
export function ThemeMenu() {
  const { themeId, setThemeId } = useAgentTheme();
  return (
    <MenuSubmenuItem icon="palette" label="Theme" submenuLabel="Theme" align="bottom">
      {THEMES.map(({ id, name, icon }) => (
        <button
          key={id}
          type="button"
          role="menuitemradio"
          tabIndex={-1}
          aria-checked={themeId === id}
          className={menuItemClassName()}
          onClick={() => setThemeId(id)}
        >
          <Icon name={icon} size={14} className={MENU_ITEM_ICON_CLASS} />
          <span className="cut">{name}</span>
          {themeId === id && <Icon name="check" size={14} className={MENU_TRAILING_ICON_CLASS} />}
        </button>
      ))}
    </MenuSubmenuItem>
  );
}
