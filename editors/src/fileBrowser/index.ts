export { FileBrowserDockHost, type FileBrowserDockHostProps } from "./views/FileBrowserDock.tsx";
export { FileBrowserToggle } from "./views/FileBrowserToggle.tsx";
export * from "./views/fileBrowserCommands.ts";
