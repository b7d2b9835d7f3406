/*
 * Draws the window bar's button for the file browser. It looks pressed while the browser can be
 * seen, and a click is sent on as a command instead of changing the store from here.
 */
import { shellStore } from "@corvane/page/appState";
import { dispatchCommand } from "@corvane/page/keyboard";
import { formatCommandTitle, IconButton } from "@corvane/page/ui";
import { useState } from "react";
import { getFileBrowserBridge } from "../../media/index.ts";

/** For the window bar. A page without folders to browse has none. */
export function FileBrowserToggle() {
  // React gets the function itself, so the bridge is looked up when the button mounts and then
  // kept.
  const [bridge] = useState(getFileBrowserBridge);
  // An open browser in a closed right panel can't be seen, so both flags must be true.
  const isShown = shellStore(({ fileBrowserOpen, rightPanelOpen }) => fileBrowserOpen && rightPanelOpen);
  // Stands after the hooks, which React needs to be called in the same order on each draw.
  if (!bridge) return null;
  return (
    <IconButton
      icon="folder-tree"
      label="File Browser"
      title={formatCommandTitle("view.toggle-file-browser")}
      aria-pressed={isShown}
      data-testid="file-browser-toggle"
      onClick={() => void dispatchCommand("view.toggle-file-browser")}
    />
  );
}
