import { dirname } from "node:path";
import type { Desktop } from "@corvane/desktop";

const MAX_FOLDERS = 64;

/** Where exports went to, the oldest first. The page has a folder opened by the export's id, and never by a path. */
const folders = new Map<string, string>();

export function rememberExportFolder(exportId: string, path: string, kind: "file" | "directory"): void {
  folders.set(exportId, kind === "file" ? dirname(path) : path);
  if (folders.size > MAX_FOLDERS) folders.delete(folders.keys().next().value!);
}

/** Answers whether the user sees it now. */
export async function openExportFolder(
  exportId: unknown,
  system: Pick<Desktop["system"], "openFile">,
): Promise<boolean> {
  const folder = folders.get(String(exportId));
  const fault = folder === undefined ? "it isn't known" : await system.openFile(folder);
  if (fault) console.warn("[media-export] The folder of an export couldn't be opened:", fault);
  return !fault;
}
