/*
 * Turns the shown part of a clip's content into boxes in pixels. That part is made into a window,
 * which picks the notes. The same view gives the time range for the layout, so the boxes and the
 * returned span describe one stretch of beats.
 */
import { midiClipWindow, visibleClipNotes } from "@corvane/page/project/read";
import type { ClipRecord } from "@corvane/project-ops";
import type { ThumbnailNote } from "../../pianoRoll/model/selection/clipThumbnailNotes.ts";
import { ARRANGEMENT_THUMBNAIL, layoutNoteThumbnail, type NoteThumbnailOptions } from "./layoutNoteThumbnail.ts";

interface ClipNotesView
  extends Pick<NoteThumbnailOptions, "width" | "height" | "pixelsPerBeat" | "velocityOpacityRange"> {
  /** What of the clip's content is shown. */
  readonly viewportStartBeats: number;
  readonly viewportLengthBeats: number;
  readonly minNoteWidth?: number;
}

/** The notes that a clip shows, and where in the picture of it they are. */
export function layOutClipNotes(clip: ClipRecord, all: readonly ThumbnailNote[], view: ClipNotesView) {
  // The viewport is taken out here because the layout knows only a time range; what is left can be
  // spread over its defaults.
  const { viewportStartBeats, viewportLengthBeats, ...options } = view;
  const window = midiClipWindow({
    startBeat: clip.startBeat,
    lengthBeats: viewportLengthBeats,
    contentOffsetBeats: viewportStartBeats,
  });
  const { notes, span, pitchRange } = visibleClipNotes(window, all);
  // The view's own values come after the defaults and win. Taller pictures get thicker notes: 100
  // pixels allow 24, while up to 31 pixels the default of 7 holds. The time range is at least one
  // beat long, also for a viewport of half a beat.
  const boxes = layoutNoteThumbnail(notes, {
    ...ARRANGEMENT_THUMBNAIL,
    ...options,
    maxNoteHeight: Math.max(ARRANGEMENT_THUMBNAIL.maxNoteHeight, Math.round(view.height * 0.24)),
    pitchRange,
    timeRange: { start: span.startBeats, end: span.startBeats + Math.max(1, viewportLengthBeats) },
  });
  return { notes: boxes, span };
}
