export * from "./KeyboardShortcutsDialog.tsx";
export * from "./KeyboardShortcutsHelp.tsx";
