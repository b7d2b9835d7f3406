/*
 * Reads the notes out of a clip's script and sets them against the stretch of the clip that is
 * shown. For one side of a preview, the script and its meter are picked together, the window is
 * worked out, and both go to `clipNoteViews`, which derives the visible and the performed notes.
 * Counting changes takes a shorter path: `heardNotes` filters by the window itself and reduces
 * each note to a comparable string.
 */
import {
  midiClipWindow,
  midiWindowCoveringNotes,
  type PerformedNoteView,
  type ProjectedNote,
  performedClipNotes,
  projectRavoScriptToNotesWithId,
  type VisibleNoteView,
  visibleClipNotes,
} from "@corvane/page/project/read";
import { type ClipNotePreview, isBlankText, type PreviewSide } from "./clipPreviews.ts";

/** Where a clip stands and which part of its notes it shows; what isn't known is left out. */
interface PreviewWindow {
  readonly startBeat?: number;
  readonly contentOffsetBeats?: number;
  readonly lengthBeats?: number;
}

/**
 * Both views come from the same window and the same list of notes, so they can be set against each
 * other.
 */
export interface ClipNoteViews {
  readonly visible: VisibleNoteView<ProjectedNote>;
  readonly performed: PerformedNoteView<ProjectedNote>;
}

export interface NoteChangeCount {
  readonly added: number;
  readonly removed: number;
}

type WindowOfPreview = Pick<
  ClipNotePreview,
  | "beforeStartBeat"
  | "afterStartBeat"
  | "beforeLengthBeats"
  | "afterLengthBeats"
  | "beforeContentOffsetBeats"
  | "afterContentOffsetBeats"
>;

const DEFAULT_METER = "4/4";

export function clipPreviewWindow(
  preview: WindowOfPreview,
  side: PreviewSide,
  fallback: PreviewWindow = {},
): PreviewWindow {
  const before = [preview.beforeStartBeat, preview.beforeContentOffsetBeats, preview.beforeLengthBeats] as const;
  const after = [preview.afterStartBeat, preview.afterContentOffsetBeats, preview.afterLengthBeats] as const;
  // Swapping the pair puts the requested side first. Only the length is borrowed from the other
  // side: with no length before and 8 after, the "before" window is 8 long, while its start and
  // offset go straight to the fallback.
  const [[startBeat, contentOffsetBeats, length], [, , otherLength]] =
    side === "before" ? [before, after] : [after, before];
  return {
    startBeat: startBeat ?? fallback.startBeat,
    contentOffsetBeats: contentOffsetBeats ?? fallback.contentOffsetBeats,
    lengthBeats: length ?? otherLength ?? fallback.lengthBeats,
  };
}

export function clipPreviewNotes(preview: ClipNotePreview, side: PreviewSide): readonly ProjectedNote[] {
  const { script, meter } = sideOf(preview, side);
  // `||` rather than `??`, so that an empty meter also gets the default.
  return script ? projectRavoScriptToNotesWithId(script, preview.trackId, meter || DEFAULT_METER) : [];
}

interface ClipScript {
  readonly clipId: string;
  readonly script: string | null;
  readonly meter?: string;
}

/** Without a length, the window is as long as the notes. */
export function clipNoteViews({ clipId, script, meter }: ClipScript, place: PreviewWindow): ClipNoteViews {
  const notes =
    script && !isBlankText(script) ? projectRavoScriptToNotesWithId(script, clipId, meter || DEFAULT_METER) : [];
  const { startBeat = 0, contentOffsetBeats = 0, lengthBeats } = place;
  // Only a missing length is taken from the notes; an explicit 0 is kept as the length of the
  // window.
  const window =
    lengthBeats === undefined
      ? midiWindowCoveringNotes({ startBeat, contentOffsetBeats, lengthBeats: 0 }, notes)
      : midiClipWindow({ startBeat, contentOffsetBeats, lengthBeats });
  return { visible: visibleClipNotes(window, notes), performed: performedClipNotes(window, notes) };
}

export const clipPreviewNoteViews = (preview: ClipNotePreview, side: PreviewSide): ClipNoteViews =>
  clipNoteViews({ clipId: preview.clipId, ...sideOf(preview, side) }, clipPreviewWindow(preview, side));

/**
 * How many notes are heard that weren't, and the other way round. A note that is only louder or softer is the same note, and
 * so is one that another piece of its clip plays now: the pieces of a split clip keep its whole text.
 */
export function countNoteChanges(previews: readonly ClipNotePreview[]): NoteChangeCount {
  // Counts instead of a set, because equal notes may sound more than once. With A, A, B before and
  // A, C after, one A is matched, C is added, and the A and B left over make two removed.
  const left = new Map<string, number>();
  for (const identity of previews.flatMap((preview) => heardNotes(preview, "before"))) {
    left.set(identity, (left.get(identity) ?? 0) + 1);
  }
  let added = 0;
  for (const identity of previews.flatMap((preview) => heardNotes(preview, "after"))) {
    const count = left.get(identity) ?? 0;
    if (count > 0) left.set(identity, count - 1);
    else added += 1;
  }
  // `reduce` runs on the map's iterator itself, which needs a runtime with iterator helpers.
  return { added, removed: left.values().reduce((sum, count) => sum + count, 0) };
}

/**
 * The range is half open: offset 4 and length 4 take starts from 4 up to, but not including, 8. A
 * note that begins before the offset isn't counted, even if it lasts into the window. Four
 * decimals keep tiny differences in fractions from making a new note.
 */
function heardNotes(preview: ClipNotePreview, side: PreviewSide): string[] {
  const { contentOffsetBeats = 0, lengthBeats = Number.POSITIVE_INFINITY } = clipPreviewWindow(preview, side);
  return clipPreviewNotes(preview, side)
    .filter(({ startBeats }) => startBeats >= contentOffsetBeats && startBeats < contentOffsetBeats + lengthBeats)
    .map(({ pitch, startBeats, durationBeats }) =>
      [preview.trackId, pitch, startBeats.toFixed(4), durationBeats.toFixed(4)].join(":"),
    );
}

const sideOf = (preview: ClipNotePreview, side: PreviewSide) =>
  side === "before"
    ? { script: preview.beforeRavoscript, meter: preview.beforeTimeSignature }
    : { script: preview.afterRavoscript, meter: preview.afterTimeSignature };
