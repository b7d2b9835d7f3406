import { createEdgeClient, type EdgeClient, fileBrowserEdge } from "@corvane/agent";
import type { DesktopBridge } from "@corvane/bridge";
import { desktopBridge } from "@corvane/page/desktop";

export type FileBrowserBridge = DesktopBridge["fileBrowser"];
export type FileBrowserClient = EdgeClient<typeof fileBrowserEdge>;

/** Null in a page that the studio didn't open: it has no folders and takes no files. */
export function getFileBrowserBridge(): FileBrowserBridge | null {
  const bridge = desktopBridge()?.fileBrowser;
  return typeof bridge?.invoke === "function" ? bridge : null;
}

export const createFileBrowserClient = (bridge = getFileBrowserBridge()): FileBrowserClient | null =>
  bridge && createEdgeClient(fileBrowserEdge, () => bridge.invoke);
