import { compositionStore, getAppView, selectionStore } from "@corvane/page/appState";
import { createMidiClip } from "@corvane/page/project/edit";
import { selectTrack } from "@corvane/page/project/read";
import { isAudioTrack } from "@corvane/project-ops";
import { newClipLengthBeats } from "../layout/newClipLength.ts";

/** Makes a clip without notes, and opens it. */
export async function createEmptyClip(trackId: string, startBeat: number): Promise<void> {
  if (isAudioTrack(getAppView().entities.tracks.get(trackId) ?? {})) {
    throw new Error("This track is for audio. Import or record some here, or add a MIDI track for notes.");
  }
  const lengthBeats = newClipLengthBeats(compositionStore.getState().activeCompositionSettings);
  const clip = await createMidiClip(trackId, { startBeat, lengthBeats });
  selectTrack(trackId);
  selectionStore.getState().switchClip(clip.id);
}
