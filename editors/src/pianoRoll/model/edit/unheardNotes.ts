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

/**
 * Also called before an edit, which only changes notes. Those of one pitch can't lie on each other: repeated ones that a
 * coarse grid puts on the same line become one.
 */
export function watchMergedNotes(target: EditorSessionTarget, tell: TellUser): () => void {
  const before = readProjectionSnapshot(target).notes.length;
  return () => {
    const after = readProjectionSnapshot(target).notes.length;
    if (after < before) tell(describeMergedNotes(before, after));
  };
}

const describeMergedNotes = (before: number, after: number) =>
  `Notes that came to lie on each other became one: ${before} are now ${after}. Undo brings them back.`;

function countNotesAfterClipEnd(target: EditorSessionTarget): number {
  const clip = target.kind === "clip" && getAppView().entities.clips.get(target.clipId);
  if (!clip) return 0;
  const { contentOffsetBeats, lengthBeats } = midiClipWindow(clip);
  const end = contentOffsetBeats + lengthBeats;
  return readProjectionSnapshot(target).notes.filter(({ startBeats }) => startBeats >= end).length;
}
