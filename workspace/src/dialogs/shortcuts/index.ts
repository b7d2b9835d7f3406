export { KeyboardShortcutsDialog, KeyboardShortcutsHost } from "./KeyboardShortcutsDialog.tsx";
