/*
 * Validates the place for a new MIDI clip, works out its length and hands both to
 * `createMidiClip`. Both refusals are thrown before anything is created.
 */
import { compositionStore, getAppView } from "@corvane/page/appState";
import { createMidiClip } from "@corvane/page/project/edit";
import { listTrackClips } from "@corvane/page/project/read";
import { isAudioTrack } from "@corvane/project-ops";
import { newClipLengthBeats } from "../layout/newClipLength.ts";

/** Makes a clip without notes, and opens it. Before another clip it is as long as there is room. */
export async function createEmptyClip(trackId: string, startBeat: number): Promise<void> {
  if (isAudioTrack(getAppView().entities.tracks.get(trackId) ?? {})) {
    throw new Error("This track is for audio. Import or record some here, or add a MIDI track for notes.");
  }
  const clips = listTrackClips(getAppView(), trackId);
  // The end is exclusive: a clip at 4 that is 4 long covers beat 7.5 but leaves 8 free.
  const there = clips.find((clip) => clip.startBeat <= startBeat && startBeat < clip.startBeat + clip.lengthBeats);
  if (there) throw new Error(`“${there.name}” is here already. Double-click where the track is free to make another.`);
  const roomBeats = clips.filter((clip) => clip.startBeat > startBeat).map((clip) => clip.startBeat - startBeat);
  // Starting at 8 with the next clip at 11 leaves 3 beats at most; without a later clip the usual
  // length stands.
  const lengthBeats = Math.min(newClipLengthBeats(compositionStore.getState().activeCompositionSettings), ...roomBeats);
  await createMidiClip(trackId, { startBeat, lengthBeats });
}
