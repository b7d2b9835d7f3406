import { getAppView } from "@corvane/page/appState";
import {
  type EditorSessionTarget,
  type MidiClipWindow,
  midiClipWindow,
  type NoteValues,
} from "@corvane/page/project/read";
import type { TellUser } from "./useNoteEditor.ts";

const NOTES_AFTER_CLIP_END_MESSAGE = "These notes lie after the clip's end. Pull its edge to hear them.";

const lieAfterClipEnd = (
  notes: readonly Pick<NoteValues, "startBeats">[],
  { contentOffsetBeats, lengthBeats }: MidiClipWindow,
): boolean => notes.some(({ startBeats }) => startBeats >= contentOffsetBeats + lengthBeats);

/** Of new notes: they are shown, and whoever made them wonders why nothing sounds. */
export function tellOfNotesAfterClipEnd(
  target: EditorSessionTarget,
  created: readonly Pick<NoteValues, "startBeats">[],
  tell: TellUser,
): void {
  const clip = target.kind === "clip" && getAppView().entities.clips.get(target.clipId);
  if (clip && lieAfterClipEnd(created, midiClipWindow(clip))) tell(NOTES_AFTER_CLIP_END_MESSAGE);
}
