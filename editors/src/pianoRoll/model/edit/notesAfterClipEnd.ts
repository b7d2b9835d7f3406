import { getAppView } from "@corvane/page/appState";
import { type EditorSessionTarget, midiClipWindow } from "@corvane/page/project/read";
import { readProjectionSnapshot } from "../selection/currentNotes.ts";
import type { TellUser } from "./useNoteEditor.ts";

const NOTES_AFTER_CLIP_END_MESSAGE = "These notes lie after the clip's end. Pull its edge to hear them.";

/**
 * Called before an edit; what it answers, after it. Notes that come to lie after the clip's end are shown, and whoever
 * drew, pasted or quantized them wonders why they don't sound.
 */
export function watchNotesAfterClipEnd(target: EditorSessionTarget, tell: TellUser): () => void {
  const before = countNotesAfterClipEnd(target);
  return () => {
    if (countNotesAfterClipEnd(target) > before) tell(NOTES_AFTER_CLIP_END_MESSAGE);
  };
}

function countNotesAfterClipEnd(target: EditorSessionTarget): number {
  const clip = target.kind === "clip" && getAppView().entities.clips.get(target.clipId);
  if (!clip) return 0;
  const { contentOffsetBeats, lengthBeats } = midiClipWindow(clip);
  const end = contentOffsetBeats + lengthBeats;
  return readProjectionSnapshot(target).notes.filter(({ startBeats }) => startBeats >= end).length;
}
