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

/** How far past a mark the playhead may be found when it is looked at now and then. */
const WRAP_TOLERANCE_BEATS = 0.25;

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

/** The part of it that the take has replaced, up to a beat of the timeline. */
export const replacedLoopWindowBeats = (
  clip: ClipPlace,
  loopStart: number,
  loopEnd: number,
  through: number,
): BeatSpan | null => clipLoopWindowBeats(clip, loopStart, Math.min(loopEnd, through));

export const dropNotesStartingIn = <Note extends NoteStart>(
  notes: readonly Note[],
  start: number,
  end: number,
): readonly Note[] => notes.filter(({ startBeats }) => startBeats < start || startBeats >= end);

export const trimNotesToReplaceWindow = <Note extends NoteStart>(
  notes: readonly Note[],
  { startBeats, endBeats }: BeatSpan,
  through: number,
): readonly Note[] => dropNotesStartingIn(notes, startBeats, Math.min(through, endBeats));

/** What is left of the pass before, and the notes of this one. */
export const mergeLoopReplaceNotes = <Note extends NoteStart>(
  previous: readonly Note[],
  taken: readonly Note[],
  window: BeatSpan,
  through: number,
): readonly Note[] => [...trimNotesToReplaceWindow(previous, window, through), ...taken];

export interface LoopReplaceProgress extends LoopRange {
  readonly playhead: number;
  readonly lastPlayhead: number | null;
  readonly currentThrough: number;
}

/** How far the take has replaced the loop. At the jump back to its start, all of it is. */
export function advanceLoopReplaceThrough(progress: LoopReplaceProgress): {
  readonly through: number;
  readonly wrapped: boolean;
} {
  const { playhead, lastPlayhead, currentThrough, loopStart, loopEnd } = progress;
  const wrapped =
    lastPlayhead !== null &&
    playhead < lastPlayhead - WRAP_TOLERANCE_BEATS &&
    lastPlayhead >= loopEnd - WRAP_TOLERANCE_BEATS &&
    playhead < loopStart + WRAP_TOLERANCE_BEATS;
  return { through: wrapped ? loopEnd : Math.min(loopEnd, Math.max(currentThrough, playhead)), wrapped };
}
