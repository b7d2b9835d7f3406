/** A command of the page that has a place in the application's menu. */
export interface MenuRow {
  readonly id: string;
  readonly section: string;
  readonly order: number;
  readonly label: string;
  readonly accelerator: string | null;
  /** The feature that the command belongs to; without that feature it isn't shown. */
  readonly flag: string | null;
  readonly checkbox: boolean;
  /** The page says when it can be used. */
  readonly stateful: boolean;
}

export const MENU_ITEMS: readonly MenuRow[] = [
  row("app.about", "app.about", 10, "About Corvane Studio"),
  row("app.settings", "app.settings", 10, "Settings…", { accelerator: "CmdOrCtrl+," }),
  row("project.new", "file.project", 10, "New Project", { accelerator: "CmdOrCtrl+N" }),
  row("project.import-bundle", "file.project", 20, "Import Project…"),
  row("audio.import", "file.media", 10, "Import Audio…", { stateful: true }),
  row("export.midi", "file.media", 20, "Export MIDI", { stateful: true }),
  row("export.mix", "file.media", 30, "Export Mix", { stateful: true }),
  row("export.stems", "file.media", 40, "Export Stems", { stateful: true }),
  row("edit.undo", "edit.history", 10, "Undo", { accelerator: "CmdOrCtrl+Z", stateful: true }),
  row("edit.redo", "edit.history", 20, "Redo", { accelerator: "CmdOrCtrl+Shift+Z", stateful: true }),
  row("edit.cut", "edit.clipboard", 10, "Cut", { accelerator: "CmdOrCtrl+X" }),
  row("edit.copy", "edit.clipboard", 20, "Copy", { accelerator: "CmdOrCtrl+C" }),
  row("edit.paste", "edit.clipboard", 30, "Paste", { accelerator: "CmdOrCtrl+V" }),
  row("edit.select-all", "edit.clipboard", 40, "Select All", { accelerator: "CmdOrCtrl+A" }),
  row("view.toggle-arrangement", "view.panels", 10, "Arrangement", { checkbox: true, stateful: true }),
  row("view.toggle-detail-panel", "view.panels", 20, "Detail Panel", { checkbox: true, stateful: true }),
  row("view.toggle-tracks", "view.panels", 30, "Tracks", { checkbox: true, stateful: true }),
  row("view.toggle-file-browser", "view.panels", 35, "File Browser", {
    accelerator: "CmdOrCtrl+Alt+B",
    checkbox: true,
    stateful: true,
  }),
  row("file-browser.search", "view.panels", 36, "Search Browser", { accelerator: "CmdOrCtrl+F" }),
  row("view.toggle-side-panel", "view.panels", 40, "Side Panel", { checkbox: true, stateful: true }),
  row("view.toggle-chat", "view.panels", 50, "Chat", { checkbox: true, stateful: true }),
  row("view.show-clip", "view.detail", 10, "Clip", { accelerator: "CmdOrCtrl+Alt+3" }),
  row("view.show-device", "view.detail", 20, "Device", { accelerator: "CmdOrCtrl+Alt+4" }),
  row("view.show-mix", "view.detail", 30, "Mix", { accelerator: "CmdOrCtrl+Alt+5" }),
  row("view.toggle-falling-notes", "view.modes", 10, "Falling Notes", {
    accelerator: "CmdOrCtrl+Shift+V",
    checkbox: true,
    stateful: true,
  }),
  row("help.send-feedback", "help.support", 10, "Send Feedback"),
];

function row(id: string, section: string, order: number, label: string, more: Partial<MenuRow> = {}): MenuRow {
  return { id, section, order, label, accelerator: null, flag: null, checkbox: false, stateful: false, ...more };
}
