// The piano roll of a clip counts in the clip's own beats. What comes from the timeline is brought there once.

import {
  type ClipWindow,
  clipBeatToTimelineBeat,
  clipContentSpan,
  clipTimelineSpan,
  type NoteValues,
  timelineToClipBeat,
} from "@corvane/page/project/read";
import { MIN_LOOP_LENGTH_BEATS } from "../../../timeline/grid/measures.ts";

type Window = ClipWindow | null | undefined;

/** Null where the clip doesn't play. */
export function playheadInClip(playhead: number | null | undefined, window: Window): number | null {
  if (playhead === null || playhead === undefined) return null;
  if (!window) return playhead;
  const { startBeats, endBeats } = clipTimelineSpan(window);
  return playhead < startBeats || playhead > endBeats ? null : timelineToClipBeat(window, playhead);
}

export interface TimelineLoop {
  readonly start: number;
  readonly end: number;
  readonly enabled: boolean;
}

export function loopInClip(loop: TimelineLoop, window: Window): TimelineLoop {
  if (!window) return loop;
  const content = clipContentSpan(window);
  const onTimeline = clipTimelineSpan(window);
  return {
    start: Math.max(content.startBeats, timelineToClipBeat(window, loop.start)),
    end: Math.max(content.startBeats, Math.min(content.endBeats, timelineToClipBeat(window, loop.end))),
    enabled: loop.enabled && loop.end > onTimeline.startBeats && loop.start < onTimeline.endBeats,
  };
}

/** The loop on the timeline, once it was pulled in the clip. The end that stayed keeps its place outside the clip, too. */
export function pullLoopInClip(
  loop: TimelineLoop,
  pulled: Pick<TimelineLoop, "start" | "end">,
  window: Window,
): TimelineLoop {
  if (!window) return { ...loop, ...pulled };
  const shown = loopInClip(loop, window);
  const place = (end: "start" | "end") =>
    pulled[end] === shown[end] ? loop[end] : clipBeatToTimelineBeat(window, pulled[end]);
  return { ...loop, start: place("start"), end: place("end") };
}

/**
 * The loop on the timeline, once it was moved in the clip from where it was: with the part that lies outside, and no
 * further out than it was. At the clip's beginning it is pushed together, as at the song's.
 */
export function moveLoopInClip(
  loop: TimelineLoop,
  moved: Pick<TimelineLoop, "start" | "end">,
  window: Window,
): TimelineLoop {
  if (!window) return { ...loop, ...moved };
  const { startBeats, endBeats } = clipTimelineSpan(window);
  const farthest = Math.max(0, endBeats - loop.end);
  // The end follows the pointer, also where the start has stopped.
  const shift = Math.min(farthest, moved.end - loopInClip(loop, window).end);
  if (loop.start < startBeats) {
    const kept = Math.max(0, shift);
    return { ...loop, start: loop.start + kept, end: loop.end + kept };
  }
  const start = Math.max(startBeats, loop.start + shift);
  return { ...loop, start, end: Math.max(loop.end + shift, start + MIN_LOOP_LENGTH_BEATS) };
}

/** Notes behind the clip's end can be scrolled to. */
export const clipTimelineLength = (window: ClipWindow, notesEnd: number): number =>
  Math.max(clipContentSpan(window).endBeats, notesEnd);

/** Those of another track that sound while the clip does, in the clip's beats. */
export function notesInClipWindow<Note extends NoteValues>(
  notes: readonly Note[],
  window: ClipWindow,
): readonly Note[] {
  const { startBeats: from, endBeats: to } = clipTimelineSpan(window);
  return notes
    .filter(({ startBeats, durationBeats }) => startBeats < to && startBeats + durationBeats > from)
    .map((note) => ({ ...note, startBeats: timelineToClipBeat(window, note.startBeats) }));
}
