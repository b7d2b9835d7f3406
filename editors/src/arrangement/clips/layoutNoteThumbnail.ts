/*
 * Lays out notes as small boxes in a picture: time runs to the right, pitch upwards. Notes are
 * first cut to the time range, and those that are left give the pitch range if the caller has
 * none. From both ranges come one scale for time and one height for all boxes, which place each
 * note.
 */
import type { NoteValues } from "@corvane/page/project/read";

export interface NoteThumbnailOptions {
  readonly width: number;
  readonly height: number;
  readonly padding: number;
  readonly minNoteWidth: number;
  readonly minNoteHeight: number;
  readonly maxNoteHeight: number;
  /** Without it, the time range fills the width. */
  readonly pixelsPerBeat?: number;
  /**
   * In beats, on the same scale as the notes' startBeats. Without it, the range goes from the
   * first note's start to the last end.
   */
  readonly timeRange?: { readonly start: number; readonly end: number };
  readonly pitchRange?: { readonly min: number; readonly max: number } | null;
  readonly velocityOpacityRange?: { readonly min: number; readonly max: number };
}

/** What the arrangement draws its clips with. */
export const ARRANGEMENT_THUMBNAIL: NoteThumbnailOptions = {
  width: 240,
  height: 56,
  padding: 4,
  minNoteWidth: 1.5,
  minNoteHeight: 3,
  maxNoteHeight: 7,
};

export interface NoteThumbnail {
  readonly id: string;
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
  readonly opacity: number;
}

/**
 * Keeps a tiny range from being stretched without limit: 232 inner pixels give at most 928 per
 * beat. It has no effect where pixelsPerBeat is given.
 */
const SHORTEST_SPAN_BEATS = 0.25;
/** Few pitches don't make thick notes. */
const FEWEST_ROWS = 6;
const DEFAULT_OPACITY = { min: 0.45, max: 0.9 };

export function layoutNoteThumbnail(
  notes: readonly (NoteValues & { readonly id?: string })[],
  options: NoteThumbnailOptions,
): readonly NoteThumbnail[] {
  const { padding, minNoteWidth, velocityOpacityRange: opacity = DEFAULT_OPACITY } = options;
  // Without notes this is Infinity, and the end is -Infinity. Neither gets into a box, as the
  // empty result is returned first.
  const start = options.timeRange?.start ?? leastOf(notes, ({ startBeats }) => startBeats);
  const end =
    options.timeRange?.end ?? greatestOf(notes, ({ startBeats, durationBeats }) => startBeats + durationBeats);
  const visible = notes.flatMap((note, index) => {
    const from = Math.max(start, note.startBeats);
    const to = Math.min(end, note.startBeats + note.durationBeats);
    // A note that only touches the range's edge, or has no length, is dropped here; otherwise
    // minNoteWidth would make it visible. The index is that in the given list, also after others
    // were dropped.
    return to > from ? [{ note, index, from, to }] : [];
  });
  if (visible.length === 0) return [];

  const top = options.pitchRange?.max ?? greatestOf(visible, ({ note }) => note.pitch);
  const bottom = options.pitchRange?.min ?? leastOf(visible, ({ note }) => note.pitch);
  // At least 1, as the row of a note is divided by it: with a single pitch, top and bottom are
  // equal.
  const pitchSpan = Math.max(1, top - bottom);
  const [innerWidth, innerHeight] = [options.width, options.height].map((side) => Math.max(1, side - 2 * padding)) as [
    number,
    number,
  ];
  const rowHeight = innerHeight / Math.max(FEWEST_ROWS, pitchSpan + 1);
  const height = Math.min(options.maxNoteHeight, Math.max(options.minNoteHeight, rowHeight));
  // The way from the highest note's top edge to the lowest one's. For 56 pixels with a padding of
  // 4 and pitches 60 to 64, rows are 48 / 6 = 8 high, boxes 7, and 41 are left: pitch 64 is at 4,
  // 62 at 24.5, and 60 at 45, which ends at 52, right at the padding.
  const travel = Math.max(0, innerHeight - height);
  const pixelsPerBeat = options.pixelsPerBeat ?? innerWidth / Math.max(SHORTEST_SPAN_BEATS, end - start);
  // Ids that are made up contain the index, so that two equal notes still differ. Opacity grows
  // evenly with velocity: by default 0 gives 0.45 and 127 gives 0.9.
  return visible.map(({ note, index, from, to }) => ({
    id: note.id ?? `${note.pitch}:${note.startBeats}:${index}`,
    x: padding + (from - start) * pixelsPerBeat,
    y: padding + ((top - note.pitch) / pitchSpan) * travel,
    width: Math.max(minNoteWidth, (to - from) * pixelsPerBeat),
    height,
    opacity: Math.min(
      opacity.max,
      Math.max(opacity.min, opacity.min + (note.velocity / 127) * (opacity.max - opacity.min)),
    ),
  }));
}

const leastOf = <Item>(items: readonly Item[], read: (item: Item) => number): number =>
  items.reduce((least, item) => Math.min(least, read(item)), Number.POSITIVE_INFINITY);

const greatestOf = <Item>(items: readonly Item[], read: (item: Item) => number): number =>
  items.reduce((greatest, item) => Math.max(greatest, read(item)), Number.NEGATIVE_INFINITY);
