import { desktopBridge } from "./desktopBridge.ts";

const held = { edit: 0, file: 0 };

/**
 * For work that would be lost with the window: until what this answers is called, the window asks before it closes. Edits
 * are stored within moments, and the studio waits for them when it is quit; of files in work the main process asks then.
 */
export function holdWindow(work: "edit" | "file"): () => void {
  held[work] += 1;
  if (work === "file" && held.file === 1) desktopBridge()?.tellFilesInWork?.(true);
  return () => {
    held[work] -= 1;
    if (work === "file" && held.file === 0) desktopBridge()?.tellFilesInWork?.(false);
  };
}

export const isWindowHeld = (): boolean => held.edit + held.file > 0;
