/*
 * Names the channels for the window's frame, the clipboard, the pointer and MIDI files that leave
 * the studio. The two edges with `Sync` in their names are kept apart because the page waits,
 * standing still, for their answers; work added there holds up the whole page.
 */
import { plainChannel, plainEvent } from "./plainEdge.ts";

/** An element's rectangle and the pointer, both in the page's coordinates. */
export interface ElementBounds {
  left: number;
  top: number;
  width: number;
  height: number;
  /**
   * Each of the two is optional by itself, so the type doesn't promise that they come together.
   */
  pointerX?: number;
  pointerY?: number;
}

export interface WindowAnswer {
  success: boolean;
  error?: string;
}

export const windowEdge = {
  setTitle: plainChannel<(title: string) => WindowAnswer>("window/setTitle", 1),
  minimize: plainChannel<() => void>("window/minimize"),
  toggleMaximize: plainChannel<() => { isMaximized: boolean }>("window/toggleMaximize"),
  close: plainChannel<() => void>("window/close"),
};

/**
 * The flags may be missing from a payload, so a listener must not take undefined for a definite
 * answer.
 */
export const windowEvents = {
  maximized: plainEvent<{ isMaximized?: boolean }>("window/maximized"),
  fullscreen: plainEvent<{ isFullscreen?: boolean }>("window/fullscreen"),
};

export const clipboardEdge = {
  writeText: plainChannel<(text: string) => { success: boolean }>("app/clipboard-write-text", 1),
};

/** The page stands still until the pointer has moved. */
export const cursorSyncEdge = {
  centerOnElement: plainChannel<(bounds: ElementBounds) => WindowAnswer>("cursor/centerOnElement", 1),
};

export interface MidiFile {
  fileName: string;
  bytes: Uint8Array;
}

/**
 * `success: false` covers a cancelled export as well, so `cancelled` has to be looked at before an
 * error is shown; `error` may be missing.
 */
export type MidiExportResult =
  | { success: true; count: number; destination: string; exportId: string }
  | { success: false; cancelled?: boolean; error?: string };

/**
 * Has no cancelled case, and a failure must bring its `error`.
 */
export type MidiDragResult = { success: true; filePath: string } | { success: false; error: string };

export const midiFilesEdge = {
  exportFiles: plainChannel<(input: { files: MidiFile[]; defaultFolderName?: string }) => MidiExportResult>(
    "export-midi-files",
    1,
  ),
};

/** Only while a drag begins: the page stands still until the answer is there. */
export const midiDragSyncEdge = {
  dragFile: plainChannel<(file: MidiFile) => MidiDragResult>("drag-midi-file-sync", 1),
};
