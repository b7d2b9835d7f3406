/*
 * Connects the page's two MIDI requests, export and drag, to the functions that carry them out.
 * Both are registered under the same rules: one check of the sender, and one way of turning a
 * thrown error into an answer.
 */
import { midiDragSyncEdge, midiFilesEdge, registerPlainEdge } from "@corvane/agent";
import type { Desktop, DesktopWindow, PageRequest } from "@corvane/desktop";
import { errorMessage } from "@corvane/sound-catalog";
import { type DragFolder, dragMidiFile } from "./dragMidiFile.ts";
import { exportMidiFiles } from "./exportMidiFiles.ts";

interface MidiFileChannelsOptions {
  desktop: Pick<Desktop, "app" | "dialogs" | "requests">;
  assertTrustedSender: (request: PageRequest) => void;
  /**
   * Asked anew for each export, so the dialog gets the window of that moment, or null.
   */
  getMainWindow: () => DesktopWindow | null;
  dragFolder: DragFolder;
}

/** The page makes the MIDI files; here they get out of the studio. */
export function registerMidiFileIpc(options: MidiFileChannelsOptions): void {
  const { desktop, assertTrustedSender, getMainWindow, dragFolder } = options;

  const rules = { assertTrustedSender, answerFailure };

  registerPlainEdge(
    desktop.requests,
    midiFilesEdge,
    { exportFiles: (_, input) => exportMidiFiles(input, desktop, getMainWindow()) },
    rules,
  );
  // `handleSync` is handed over under the name `handle`, so the same registration makes a
  // synchronous channel.
  registerPlainEdge(
    { handle: desktop.requests.handleSync },
    midiDragSyncEdge,
    {
      dragFile: (request, input) => ({
        success: true,
        filePath: dragMidiFile(input, request.sender!, dragFolder),
      }),
    },
    rules,
  );
}

/**
 * The page gets only the message; the whole error goes to the console.
 */
function answerFailure(error: unknown, channel: string): { success: false; error: string } {
  console.error(`[${channel}] Error:`, error);
  return { success: false, error: errorMessage(error) };
}
