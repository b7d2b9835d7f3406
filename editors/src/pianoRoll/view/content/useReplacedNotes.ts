import { type BeatSpan, type MidiClipWindow, timelineToClipBeat } from "@corvane/page/project/read";
import { transportStore } from "@corvane/playback/host";
import { clipLoopWindowBeats, dropNotesStartingIn } from "@corvane/playback/plans";
import { useMemo } from "react";
import { recordingStore } from "../../../recording/recordingSlice.ts";
import type { Notes } from "../../model/gestures/rollView.ts";

/** Leaves out the notes in whose place a take over a loop has come. */
export function useNotesBesideTake(
  notes: Notes,
  { trackId, clip }: { readonly trackId: string; readonly clip: (MidiClipWindow & { readonly id: string }) | null },
): Notes {
  const loopEnd = transportStore.use.loopEnd();
  const isLooping = transportStore.use.isLooping();
  const isShown = recordingStore((state) =>
    clip ? state.recordingPreviewClipId === clip.id : state.recordingPreviewTrackId === trackId,
  );
  const from = recordingStore((state) => (isShown ? state.recordingReplaceFromBeats : null));
  const through = recordingStore((state) => (isShown ? state.recordingReplaceThroughBeats : null));
  return useMemo(() => {
    if (through === null || from === null) return notes;
    const replaced = clip
      ? clipLoopWindowBeats(clip, from, loopEnd)
      : isLooping && { startBeats: from, endBeats: loopEnd };
    return replaced ? withoutReplaced(notes, replaced, clip ? timelineToClipBeat(clip, through) : through) : notes;
  }, [notes, clip, through, from, loopEnd, isLooping]);
}

const withoutReplaced = (notes: Notes, { startBeats, endBeats }: BeatSpan, through: number): Notes =>
  dropNotesStartingIn(notes, startBeats, Math.min(through, endBeats));
