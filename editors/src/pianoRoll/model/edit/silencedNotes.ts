import { getAppView } from "@corvane/page/appState";
import { type EditorSessionTarget, midiClipWindow } from "@corvane/page/project/read";
import type { Notes } from "../gestures/rollView.ts";

const NOTES_AFTER_CLIP_END_MESSAGE = "These notes lie after the clip's end. Pull its edge to hear them.";
const NOTES_BEFORE_CLIP_START_MESSAGE = "These notes lie before the clip's start. Pull its edge to hear them.";

/**
 * What an edit has done to notes that can't be heard any more. Those of one pitch can't lie on each other: one that is
 * moved onto another, or repeated ones that a coarse grid puts on the same line, become one. Those that come to lie outside the
 * clip are shown, and whoever drew, moved or pasted them wonders why they don't sound. `count` is how many notes there
 * would be.
 */
export function describeSilencedNotes(
  target: EditorSessionTarget,
  before: Notes,
  after: Notes,
  count: number,
): string | null {
  if (after.length < count) {
    return `Notes that came to lie on each other became one: ${count} are now ${after.length}. Undo brings them back.`;
  }
  const clip = target.kind === "clip" && getAppView().entities.clips.get(target.clipId);
  if (!clip) return null;
  const { contentOffsetBeats, lengthBeats } = midiClipWindow(clip);
  const hasMore = (isSilent: (note: Notes[number]) => boolean) =>
    after.filter(isSilent).length > before.filter(isSilent).length;
  if (hasMore(({ startBeats }) => startBeats >= contentOffsetBeats + lengthBeats)) return NOTES_AFTER_CLIP_END_MESSAGE;
  const isEarly = hasMore(({ startBeats, durationBeats }) => startBeats + durationBeats <= contentOffsetBeats);
  return isEarly ? NOTES_BEFORE_CLIP_START_MESSAGE : null;
}
