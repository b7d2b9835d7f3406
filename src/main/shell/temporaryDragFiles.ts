import { rmdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** Holds the files that are dragged out of the window; whoever took one has copied it before the studio ends. */
export const TEMPORARY_DRAG_DIRECTORY = join(tmpdir(), "ravo-desktop-drags");

const temporaryDragFiles = new Set<string>();

/** Has the file deleted when the studio ends. */
export function noteTemporaryDragFile(path: string): void {
  temporaryDragFiles.add(path);
}

export function removeTemporaryDragFiles(directory = TEMPORARY_DRAG_DIRECTORY): void {
  for (const path of temporaryDragFiles) {
    try {
      rmSync(path, { force: true });
    } catch (error) {
      console.warn(`[cleanup] Failed to delete temp file ${path}:`, error);
    }
  }
  temporaryDragFiles.clear();
  try {
    rmdirSync(directory);
  } catch (error) {
    // Files of a run that crashed, or no directory at all: both are fine.
    if (!["ENOENT", "ENOTEMPTY", "EEXIST"].includes((error as NodeJS.ErrnoException).code ?? "")) {
      console.warn("[cleanup] Failed to remove temp directory:", error);
    }
  }
}
