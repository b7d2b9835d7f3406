import { getAppView, readChosen } from "@corvane/page/appState";
import { beginHistoryGesture, type HistoryGesture } from "@corvane/page/project/core";
import { ensureEditableClip } from "@corvane/page/project/edit";
import { getActiveMeter, listTrackClips } from "@corvane/page/project/read";
import { clipUnder } from "./replacedClip.ts";

/** What undoes the clips that are still being stored, by their ids: the next take may begin before that is done. */
const openings = new Map<string, HistoryGesture>();

/** What the keys meant until the clip was shown. They do so again when nothing comes into it. */
export const chosenBeforeTake = new WeakMap<HistoryGesture, ReturnType<typeof readChosen>>();

/**
 * Shows the clip that the take goes to. A track without clips gets one at once, so that the notes can be seen. Answers
 * what undoes that, for the take to join.
 */
export async function openTakeClip(trackId: string, beat: number): Promise<HistoryGesture | null> {
  const clip = clipUnder(trackId, beat);
  if (!clip && listTrackClips(getAppView(), trackId).length > 0) return null;
  const { absoluteUnitsPerBar } = getActiveMeter(getAppView());
  const initialStartBeat = Math.floor(beat / absoluteUnitsPerBar) * absoluteUnitsPerBar;
  const begun = clip && !clip.ravoscript.trim() ? openings.get(clip.id) : undefined;
  const gesture = begun ?? beginHistoryGesture("note-edit", { clipId: null, trackId });
  if (!begun) chosenBeforeTake.set(gesture, readChosen());
  const opened = ensureEditableClip(trackId, {
    reason: "manual",
    preferredClipId: clip?.id,
    initialStartBeat,
    gesture,
  });
  const madeId = clip ? undefined : clipUnder(trackId, beat)?.id;
  if (madeId) openings.set(madeId, gesture);
  try {
    await opened;
  } finally {
    if (madeId) openings.delete(madeId);
    // An open one would let every undo wait for the end of the take.
    gesture.seal();
  }
  return gesture;
}
