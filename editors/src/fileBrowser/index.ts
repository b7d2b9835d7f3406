export { FileBrowserDockHost, type FileBrowserDockHostProps } from "./views/FileBrowserDock.tsx";
export { FileBrowserToggle } from "./views/FileBrowserToggle.tsx";
export { searchFileBrowserCommand, toggleFileBrowserCommand } from "./views/fileBrowserCommands.ts";
