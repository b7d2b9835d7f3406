/*
 * Builds the whole application menu as plain data from the command rows and the state the page has
 * published; installing it is left to the caller. The builder lays out the menus and asks for the
 * rows of a section by name, and commandItems turns each row into an item. A row's click goes out
 * through sendCommand, while updates, news and the manual have handlers of their own and role
 * items are left to the platform. State is read during the build, so a change shows only after
 * another one.
 */
import type { ApplicationMenuState, MenuCommand } from "@corvane/agent";
import type { MenuItem, MenuRole } from "@corvane/desktop";
import { MENU_ITEMS, type MenuRow } from "./menuItems.ts";

export interface MenuOptions {
  platform: string;
  packaged: boolean;
  /** Of the web site with the manual. Asked at the click: the local service may listen elsewhere by then. */
  siteUrl: () => string;
}

export interface MenuHandlers {
  sendCommand: (command: MenuCommand) => void;
  checkForUpdates: () => void;
  showWhatsNew: () => void;
  openUrl: (url: string) => void;
}

const SEPARATOR: MenuItem = { type: "separator" };

export function buildApplicationMenuTemplate(
  { platform, packaged, siteUrl }: MenuOptions,
  { sendCommand, checkForUpdates, showWhatsNew, openUrl }: MenuHandlers,
  readState: () => ApplicationMenuState = () => ({}),
  rows: readonly MenuRow[] = MENU_ITEMS,
): MenuItem[] {
  const isMac = platform === "darwin";
  // Settings, the update check, About and quitting sit in the first menu on darwin and under File
  // and Help elsewhere, so each is offered once on either platform.
  const onMac = (...items: MenuItem[]) => (isMac ? items : []);
  const elsewhere = (...items: MenuItem[]) => (isMac ? [] : items);
  const section = (name: string) => commandItems(name, rows, readState(), sendCommand);
  // Only the address waits for the click. Whether the manual's item is visible is settled during
  // the build, so a site that is set later needs another build to show it.
  const openPage = (path: string) => () => openUrl(siteUrl() + path);
  const updates: MenuItem = { id: "check-for-updates", label: "Check for Updates…", click: checkForUpdates };

  return [
    ...onMac({
      label: "Corvane Studio",
      submenu: [
        ...section("app.about"),
        SEPARATOR,
        ...section("app.settings"),
        updates,
        SEPARATOR,
        ...roles("services"),
        SEPARATOR,
        ...roles("hide", "hideOthers", "unhide"),
        SEPARATOR,
        ...roles("quit"),
      ],
    }),
    {
      label: "File",
      submenu: [
        ...section("file.project"),
        SEPARATOR,
        ...section("file.media"),
        SEPARATOR,
        ...elsewhere(...section("app.settings"), SEPARATOR),
        ...roles("close"),
        ...elsewhere(SEPARATOR, { role: "quit", label: "Exit" }),
      ],
    },
    { label: "Edit", submenu: [...section("edit.history"), SEPARATOR, ...section("edit.clipboard")] },
    {
      label: "View",
      submenu: [
        ...section("view.panels"),
        SEPARATOR,
        ...section("view.detail"),
        SEPARATOR,
        ...section("view.modes"),
        SEPARATOR,
        ...roles("resetZoom", "zoomIn", "zoomOut", "togglefullscreen"),
        SEPARATOR,
        { label: "Developer", submenu: packaged ? roles("reload") : roles("reload", "toggleDevTools") },
      ],
    },
    { label: "Window", submenu: [...roles("minimize", "zoom"), ...onMac(SEPARATOR, ...roles("front"))] },
    {
      role: "help",
      label: "Help",
      submenu: [
        // Where no web site is set, there is nothing to open.
        { id: "help-user-manual", label: "User Manual", visible: siteUrl() !== "", click: openPage("/docs") },
        ...section("help.manual"),
        { id: "help-whats-new", label: "What's New", click: showWhatsNew },
        ...section("help.support"),
        ...elsewhere(SEPARATOR, updates, SEPARATOR, ...section("app.about")),
      ],
    },
  ];
}

/**
 * Such an item has no label or click of its own; "Exit" is written out above because it brings a
 * label.
 */
const roles = (...names: MenuRole[]): MenuItem[] => names.map((role) => ({ role }));

/** The keystrokes are shown, and reach the page: it alone knows what a key means at that moment. */
export function commandItems(
  section: string,
  rows: readonly MenuRow[],
  state: ApplicationMenuState,
  sendCommand: MenuHandlers["sendCommand"],
): MenuItem[] {
  // The order of the rows is kept, so they must come sorted, as MENU_ITEMS does. While the state
  // is {}, a stateful row is disabled and a row with a flag is hidden. An entry with enabled:
  // false disables any row, and one without "enabled" leaves it usable.
  return rows
    .filter((row) => row.section === section)
    .map(({ id, label, accelerator, flag, checkbox, stateful }) => ({
      id,
      label,
      ...(accelerator && { accelerator, registerAccelerator: false }),
      type: checkbox ? "checkbox" : "normal",
      checked: checkbox && state[id]?.checked === true,
      visible: flag === null || state[id]?.visible === true,
      enabled: (!stateful || id in state) && state[id]?.enabled !== false,
      // A page that has said nothing yet can't show it either.
      ...(id === "app.about" && Object.keys(state).length === 0 && { role: "about" }),
      click: ({ viaAccelerator }) => sendCommand({ id, viaAccelerator }),
    }));
}
