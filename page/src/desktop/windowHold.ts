import { desktopBridge } from "./desktopBridge.ts";

const held = { edit: 0, file: 0 };
let waiters: readonly (() => void)[] = [];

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
    if (work === "edit" && waiters.length > 0) desktopBridge()?.tellEditStored?.();
    if (held.edit > 0) return;
    for (const wake of waiters) wake();
    waiters = [];
  };
}

/** Whether an import, an export or a copy would end without a result. */
export const areFilesInWork = (): boolean => held.file > 0;

export const isWindowHeld = (): boolean => held.edit + held.file > 0;

/** Ends when the store has answered everything that was changed, also what waits for an earlier change. */
export function whenChangesAreStored(): Promise<void> {
  if (held.edit === 0) return Promise.resolve();
  return new Promise((resolve) => {
    waiters = [...waiters, resolve];
  });
}
