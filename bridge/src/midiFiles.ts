import type { MidiDragResult, MidiExportResult, MidiFile, PlainEdges } from "@corvane/agent";
import { createPlainClient, type PageChannel } from "./pageChannel.ts";

/** The ways of the page's MIDI files out of the window. */
export function midiFileMembers(road: PageChannel, { midiFilesEdge, midiDragSyncEdge }: PlainEdges) {
  const { exportFiles } = createPlainClient(road, midiFilesEdge);
  return {
    /** Only while a drag begins; the answer comes before the browser goes on with it. */
    dragMidiFileSync(fileName: string, bytes: Uint8Array): MidiDragResult {
      try {
        return road.callSync(midiDragSyncEdge.dragFile.name, { fileName, bytes: ownBytes(bytes) }) as MidiDragResult;
      } catch (error) {
        return { success: false, error: textOf(error) };
      }
    },
    async exportMidiFiles(files: MidiFile[], options?: { defaultFolderName?: string }): Promise<MidiExportResult> {
      try {
        const sent = Array.isArray(files) ? files : [];
        return await exportFiles({
          files: sent.map(({ fileName, bytes }) => ({ fileName, bytes: ownBytes(bytes) })),
          defaultFolderName: options?.defaultFolderName,
        });
      } catch (error) {
        return { success: false, error: textOf(error) };
      }
    },
  };
}

/** Without the rest of the memory that the array may be a part of. */
const ownBytes = (bytes: Uint8Array): Uint8Array => (ArrayBuffer.isView(bytes) ? bytes.slice() : bytes);

const textOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));
