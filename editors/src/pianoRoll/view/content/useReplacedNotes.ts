import { type BeatSpan, type MidiClipWindow, timelineToClipBeat } from "@corvane/page/project/read";
import { transportStore } from "@corvane/playback/host";
import { clipLoopWindowBeats, dropNotesStartingIn } from "@corvane/playback/plans";
import { useMemo, useState } from "react";
import { recordingStore } from "../../../recording/recordingSlice.ts";
import type { Notes } from "../../model/gestures/rollView.ts";

/** Leaves out the notes in whose place a take over a loop has come. */
export function useNotesBesideTake(
  notes: Notes,
  { trackId, clip }: { readonly trackId: string; readonly clip: (MidiClipWindow & { readonly id: string }) | null },
): Notes {
  const loopStart = transportStore.use.loopStart();
  const loopEnd = transportStore.use.loopEnd();
  const isLooping = transportStore.use.isLooping();
  const through = recordingStore((state) => {
    const isShown = clip ? state.recordingPreviewClipId === clip.id : state.recordingPreviewTrackId === trackId;
    return isShown ? state.recordingReplaceThroughBeats : null;
  });
  const begin = useFirstBeat(through);
  return useMemo(() => {
    if (through === null || begin === null) return notes;
    // Before the first jump back to the loop's start, what lies ahead of the take's own start is still there.
    const from = through >= loopEnd ? loopStart : Math.max(loopStart, begin);
    const replaced = clip
      ? clipLoopWindowBeats(clip, from, loopEnd)
      : isLooping && { startBeats: from, endBeats: loopEnd };
    return replaced ? withoutReplaced(notes, replaced, clip ? timelineToClipBeat(clip, through) : through) : notes;
  }, [notes, clip, through, begin, loopStart, loopEnd, isLooping]);
}

const withoutReplaced = (notes: Notes, { startBeats, endBeats }: BeatSpan, through: number): Notes =>
  dropNotesStartingIn(notes, startBeats, Math.min(through, endBeats));

/** The first beat of a row of them: a take tells how far it has come from its start on. */
function useFirstBeat(beat: number | null): number | null {
  const [first, setFirst] = useState(beat);
  if ((beat === null) !== (first === null)) setFirst(beat);
  return first;
}
