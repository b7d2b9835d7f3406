import { TEXT_ROUNDING_BEATS } from "@corvane/midi-shared";
import type { WindowedClip } from "./windowEdits.ts";

/** As parsed from a clip's text, in its beats. */
export interface NoteSpan {
  readonly startBeats: number;
  readonly durationBeats: number;
}

export type NoteSelection =
  | { readonly kind: "take"; readonly notes: readonly NoteSpan[] }
  /** The notes of the whole text, before it was edited and after. */
  | { readonly kind: "source-edit"; readonly before: readonly NoteSpan[]; readonly after: readonly NoteSpan[] };

/** The whole bars that hold notes up to there. */
export const barsUntil = (endBeat: number, unitsPerBar: number): number =>
  Math.max(1, Math.ceil((endBeat - TEXT_ROUNDING_BEATS) / unitsPerBar)) * unitsPerBar;

/**
 * Grows a MIDI clip to whole bars that hold its notes, as far as the next clip lets it. It never shrinks, and a clip
 * that was cropped before an edit of its text stays so.
 */
export function fitClipLengthToNotes(
  window: Pick<WindowedClip, "startBeat" | "lengthBeats" | "contentOffsetBeats">,
  selection: NoteSelection,
  { unitsPerBar, nextClipStartBeat }: { readonly unitsPerBar: number; readonly nextClipStartBeat?: number },
): { readonly lengthBeats: number; readonly clamped: boolean } {
  const current = Math.max(0, window.lengthBeats);
  const reach = reachOf(consideredNotes(window, selection)) - window.contentOffsetBeats;
  const grown = reach <= current + TEXT_ROUNDING_BEATS ? current : barsUntil(reach, unitsPerBar);
  if (nextClipStartBeat === undefined) return { lengthBeats: grown, clamped: false };
  const lengthBeats = Math.min(grown, Math.max(current, nextClipStartBeat - window.startBeat));
  return { lengthBeats, clamped: lengthBeats < grown };
}

/** Whether some of its notes go on behind its end. They would sound again if it grew. */
export const isClipCropped = (
  { contentOffsetBeats, lengthBeats }: Pick<WindowedClip, "lengthBeats" | "contentOffsetBeats">,
  notes: readonly NoteSpan[],
): boolean => reachOf(notes) > contentOffsetBeats + lengthBeats + TEXT_ROUNDING_BEATS;

function consideredNotes(
  window: Pick<WindowedClip, "lengthBeats" | "contentOffsetBeats">,
  selection: NoteSelection,
): readonly NoteSpan[] {
  if (selection.kind === "take") return selection.notes;
  return isClipCropped(window, selection.before) ? [] : selection.after;
}

function reachOf(notes: readonly NoteSpan[]): number {
  return notes.reduce((reach, note) => Math.max(reach, note.startBeats + note.durationBeats), 0);
}
