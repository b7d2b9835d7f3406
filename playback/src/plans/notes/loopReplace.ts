// A take over a loop may replace what was there: the notes between the loop's start and the playhead make room for it.

import {
  type BeatSpan,
  clipContentSpan,
  midiClipWindow,
  type NoteValues,
  timelineToClipBeat,
} from "@corvane/page/project/read";
import type { ClipRecord, LoopRange } from "@corvane/project-ops";

type ClipPlace = Pick<ClipRecord, "startBeat" | "lengthBeats" | "contentOffsetBeats">;
type NoteStart = Pick<NoteValues, "startBeats">;

/** A track whose notes inside the loop are silent while new ones are recorded in their place. */
export interface LoopReplaceMute extends LoopRange {
  readonly trackId: string;
}

let loopReplaceMute: LoopReplaceMute | null = null;

export const getLoopReplaceMute = (): LoopReplaceMute | null => loopReplaceMute;

export function setLoopReplaceMute(mute: LoopReplaceMute | null): void {
  loopReplaceMute = mute;
}

export const isLoopReplaceRecording = (isLooping: boolean, loopRecordMode: "merge" | "replace"): boolean =>
  isLooping && loopRecordMode === "replace";

/** The part of the clip that lies in the loop, in the beats of its notes. */
export function clipLoopWindowBeats(clip: ClipPlace, loopStart: number, loopEnd: number): BeatSpan | null {
  const window = midiClipWindow(clip);
  const span = clipContentSpan(window);
  const startBeats = Math.max(span.startBeats, timelineToClipBeat(window, loopStart));
  const endBeats = Math.min(span.endBeats, timelineToClipBeat(window, loopEnd));
  return endBeats > startBeats ? { startBeats, endBeats } : null;
}

export const dropNotesStartingIn = <Note extends NoteStart>(
  notes: readonly Note[],
  start: number,
  end: number,
): readonly Note[] => notes.filter(({ startBeats }) => startBeats < start || startBeats >= end);
