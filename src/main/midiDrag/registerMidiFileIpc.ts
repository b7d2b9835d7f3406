import type { Desktop, DesktopWindow, PageRequest } from "@corvane/desktop";
import { type DragFolder, dragMidiFile } from "./dragMidiFile.ts";
import { exportMidiFiles } from "./exportMidiFiles.ts";

export interface MidiFileChannelsOptions {
  desktop: Pick<Desktop, "app" | "dialogs" | "requests">;
  assertTrustedSender: (request: PageRequest) => void;
  getMainWindow: () => DesktopWindow | null;
  dragFolder: DragFolder;
}

/** The page makes the MIDI files; here they get out of the studio. */
export function registerMidiFileIpc(options: MidiFileChannelsOptions): void {
  const { desktop, assertTrustedSender, getMainWindow, dragFolder } = options;

  desktop.requests.handle("export-midi-files", async (request, input) => {
    try {
      assertTrustedSender(request);
      return await exportMidiFiles(input, desktop, getMainWindow());
    } catch (error) {
      return failureOf("[export-midi-files] Error:", error);
    }
  });

  // The page stands still until this has answered.
  desktop.requests.handleSync("drag-midi-file-sync", (request, input) => {
    try {
      assertTrustedSender(request);
      return { success: true, filePath: dragMidiFile(input, request.sender!, dragFolder) };
    } catch (error) {
      return failureOf("[drag-midi-file-sync] Error:", error);
    }
  });
}

function failureOf(label: string, error: unknown): { success: false; error: string } {
  console.error(label, error);
  return { success: false, error: error instanceof Error ? error.message : String(error) };
}
