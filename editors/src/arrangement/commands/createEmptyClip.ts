import { compositionStore, selectionStore } from "@corvane/page/appState";
import { createMidiClip } from "@corvane/page/project/edit";
import { selectTrack } from "@corvane/page/project/read";
import { newClipLengthBeats } from "../layout/newClipLength.ts";

/** Makes a clip without notes, and opens it. */
export async function createEmptyClip(trackId: string, startBeat: number): Promise<void> {
  const lengthBeats = newClipLengthBeats(compositionStore.getState().activeCompositionSettings);
  const clip = await createMidiClip(trackId, { startBeat, lengthBeats });
  selectTrack(trackId);
  selectionStore.getState().switchClip(clip.id);
}
