/*
 * Turns an application's menu template into plain lines that a window can draw, and runs the item
 * that a window reports back. `set` numbers each shown item and remembers it under that id; the
 * lines carry the id out, and `choose` uses it to find the item again, with its role or click
 * handler. Lines and ids are made together, so both belong to the template that was set last.
 */
import type { DesktopMenu, MenuItem, MenuRole } from "./desktop.ts";
import type { MenuLine } from "./page/frameMessages.ts";

interface DrawnMenu extends DesktopMenu {
  aboutPanel(): Parameters<DesktopMenu["setAboutPanel"]>[0];
  lines(): MenuLine[];
  /** Runs the item that a window's menu bar reports as chosen. */
  choose(id: number, viaAccelerator: boolean): void;
}

interface MenuSurroundings {
  /** Draws the menu bar of every window anew. */
  redraw(): void;
  runRole(role: MenuRole): void;
}

/**
 * Defaults for items that bring no label or accelerator of their own.
 */
const ROLES: Partial<Record<MenuRole, { label: string; accelerator?: string }>> = {
  about: { label: "About" },
  quit: { label: "Quit", accelerator: "CmdOrCtrl+Q" },
  close: { label: "Close Window", accelerator: "CmdOrCtrl+W" },
  minimize: { label: "Minimize", accelerator: "CmdOrCtrl+M" },
  zoom: { label: "Zoom" },
  togglefullscreen: { label: "Full Screen", accelerator: "F11" },
  resetZoom: { label: "Actual Size", accelerator: "CmdOrCtrl+0" },
  zoomIn: { label: "Zoom In", accelerator: "CmdOrCtrl+Plus" },
  zoomOut: { label: "Zoom Out", accelerator: "CmdOrCtrl+-" },
  reload: { label: "Reload", accelerator: "CmdOrCtrl+R" },
  forceReload: { label: "Force Reload", accelerator: "CmdOrCtrl+Shift+R" },
  toggleDevTools: { label: "Developer Tools", accelerator: "CmdOrCtrl+Shift+I" },
  windowMenu: { label: "Window" },
  help: { label: "Help" },
  undo: { label: "Undo", accelerator: "CmdOrCtrl+Z" },
  redo: { label: "Redo", accelerator: "CmdOrCtrl+Shift+Z" },
  cut: { label: "Cut", accelerator: "CmdOrCtrl+X" },
  copy: { label: "Copy", accelerator: "CmdOrCtrl+C" },
  paste: { label: "Paste", accelerator: "CmdOrCtrl+V" },
  pasteAndMatchStyle: { label: "Paste and Match Style", accelerator: "CmdOrCtrl+Shift+V" },
  delete: { label: "Delete" },
  selectAll: { label: "Select All", accelerator: "CmdOrCtrl+A" },
};

/** The roles that a text field knows by itself, from the keyboard. */
const EDITS = new Set<MenuRole | undefined>([
  "undo",
  "redo",
  "cut",
  "copy",
  "paste",
  "pasteAndMatchStyle",
  "selectAll",
]);

/** Services, hiding and fronting are not here: on macOS the browser's own menu has them, elsewhere nobody does. */
const isKnown = ({ role }: MenuItem): boolean => role === undefined || role in ROLES;

export function createMenu({ redraw, runRole }: MenuSurroundings): DrawnMenu {
  let chosenById = new Map<number, MenuItem>();
  let lines: MenuLine[] = [];
  let aboutPanel = { name: "", version: "", build: "" };

  function lineFor(item: MenuItem): MenuLine {
    const role = item.role && ROLES[item.role];
    // The id is taken and stored before the submenu is walked, because the children count on from
    // the map's size. Numbers run depth first: a first menu with five items gets 1 and its items 2
    // to 6, the second menu gets 7.
    const id = chosenById.size + 1;
    chosenById.set(id, item);
    return {
      id,
      label: item.label ?? role?.label ?? "",
      type: item.type ?? (item.submenu ? "submenu" : "normal"),
      accelerator: item.accelerator ?? role?.accelerator,
      isRegistered: item.registerAccelerator !== false && !EDITS.has(item.role),
      isEnabled: item.enabled !== false,
      isChecked: item.checked === true,
      lines: linesFor(item.submenu ?? []),
    };
  }

  function linesFor(items: MenuItem[]): MenuLine[] {
    const shown: MenuItem[] = [];
    for (const item of items.filter((one) => one.visible !== false && isKnown(one))) {
      // What a separator stood between may be gone.
      if (item.type === "separator" && (!shown.length || shown.at(-1)!.type === "separator")) continue;
      shown.push(item);
    }
    // One `pop` is enough, as two separators in a row don't get into `shown`.
    if (shown.at(-1)?.type === "separator") shown.pop();
    return shown.map(lineFor);
  }

  return {
    set(template) {
      // The map has to be new before `linesFor` fills it, and `redraw` comes last so that whoever
      // then asks for `lines()` gets the new ones.
      chosenById = new Map();
      lines = linesFor(template);
      redraw();
    },
    setAboutPanel(about) {
      aboutPanel = about;
    },
    aboutPanel: () => aboutPanel,
    lines: () => lines,
    choose(id, viaAccelerator) {
      const item = chosenById.get(id);
      // A disabled item is refused here too, whatever the window reports; one that doesn't mention
      // `enabled` counts as enabled.
      if (!item || item.enabled === false) return;
      // A role goes before a click handler: an item with both runs only the role.
      if (item.role) return runRole(item.role);
      item.click?.({ viaAccelerator });
    },
  };
}
