/*
 * Turns what the page sent into a file in the drag folder, then starts dragging it. The order
 * matters: an unfit folder throws before anything is written, and the drag begins only once the
 * file is there under its path.
 */
import { join } from "node:path";
import type { DesktopPage } from "@corvane/desktop";
import { isRecord } from "@corvane/sound-catalog";
import { sanitizeExportDisplayName } from "../export/exportNames.ts";
import { replaceFile } from "../userPreferences/replaceFile.ts";
import { prepareDragDirectory } from "./dragDirectory.ts";
import { isLikelyMidi, toBufferStrict } from "./midiBytes.ts";

export interface DragFolder {
  directory: string;
  /** Has the file deleted when the studio ends. */
  noteTemporaryFile: (path: string) => void;
}

/** Writes the file and lets the user drag it out of the window. */
export function dragMidiFile(input: unknown, page: DesktopPage, { directory, noteTemporaryFile }: DragFolder): string {
  // Input that isn't a record leaves both undefined, which ends in the fallback name and an empty
  // file.
  const { fileName, bytes } = isRecord(input) ? input : {};
  const content = toBufferStrict(bytes);
  prepareDragDirectory(directory);
  const name = typeof fileName === "string" ? fileName : "";
  const path = join(directory, sanitizeExportDisplayName(name, "corvane-export.mid"));
  replaceFile(path, content);
  noteTemporaryFile(path);
  console.info(`[drag-midi-file-sync] Wrote ${content.length} bytes to`, path);
  // This only warns: the drag goes on with whatever was written.
  if (!isLikelyMidi(content)) {
    console.warn("[main] Warning: written file does not start with MThd; DAWs may reject it");
  }
  page.startFileDrag(path);
  console.info("[drag-midi-file-sync] Started the drag of", path);
  return path;
}
