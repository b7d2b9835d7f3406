/*
 * Takes the notes that a loop recording has replaced out of those to be drawn. The result is
 * worked out again when the notes, the clip or the replaced spans change.
 */
import type { BeatSpan, MidiClipWindow } from "@corvane/page/project/read";
import { useMemo } from "react";
import { recordingStore } from "../../../recording/recordingSlice.ts";
import type { Notes } from "../../model/gestures/rollView.ts";
import { withoutReplacedNotes } from "../../model/selection/clipThumbnailNotes.ts";

/**
 * One shared array: a new one from each selector call would look like a change.
 */
const NOTHING: readonly BeatSpan[] = [];

/** Leaves out the notes in whose place a take over a loop has come. */
export function useNotesBesideTake(
  notes: Notes,
  { trackId, clip }: { readonly trackId: string; readonly clip: (MidiClipWindow & { readonly id: string }) | null },
): Notes {
  const replaced = recordingStore((state) => {
    const isShown = clip ? state.recordingPreviewClipId === clip.id : state.recordingPreviewTrackId === trackId;
    return isShown ? state.recordingReplaced : NOTHING;
  });
  return useMemo(() => withoutReplacedNotes(notes, replaced, clip), [notes, clip, replaced]);
}
