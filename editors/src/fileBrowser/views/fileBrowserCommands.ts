import type { AppCommand } from "@corvane/agent";
import { shellStore } from "@corvane/page/appState";
import { getFileBrowserBridge } from "../../media/index.ts";
import { focusBrowserSearch } from "./browserSearchFocus.ts";

const hasFileBrowser = () => getFileBrowserBridge() !== null;

/** It stands in the right panel, and is seen only while that is open. */
const isFileBrowserShown = (): boolean => {
  const { fileBrowserOpen, rightPanelOpen } = shellStore.getState();
  return fileBrowserOpen && rightPanelOpen;
};

/** What "view.toggle-file-browser" does. */
export const toggleFileBrowserCommand: Pick<AppCommand, "enabled" | "checked" | "run"> = {
  enabled: hasFileBrowser,
  checked: isFileBrowserShown,
  run: () => void shellStore.getState().toggleFileBrowser(),
};

/** What "file-browser.search" does. */
export const searchFileBrowserCommand: Pick<AppCommand, "enabled" | "run"> = {
  enabled: hasFileBrowser,
  run() {
    // It stands beside the editors.
    shellStore.getState().showEditors();
    shellStore.getState().setFileBrowserOpen(true);
    focusBrowserSearch();
  },
};
