import type { NoteValues, ProjectedNote } from "@corvane/page/project/read";
import { PIANO_KEY_COLUMN_WIDTH } from "../../../timeline/grid/measures.ts";
import { nearestPitchAtY, pitchAtY, type RowLayout, visibleRowTop } from "../geometry/rowLayout.ts";

/** What a gesture sees: where the notes lie in the piano roll's container, in pixels from its corner. */
export interface RollView {
  readonly width: number;
  readonly height: number;
  /** In beats. */
  readonly displayedLength: number;
  /** The beat at the grid's left edge. */
  readonly scrollX: number;
  readonly rowLayout: RowLayout;
  /** 0 while the lane is hidden. */
  readonly velocityLaneHeight: number;
}

export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface Rectangle extends Point {
  readonly width: number;
  readonly height: number;
}

export interface TimeAndPitch {
  readonly time: number;
  readonly pitch: number;
}

export type Notes = readonly ProjectedNote[];

export const pixelsPerBeat = ({ width, displayedLength }: Pick<RollView, "width" | "displayedLength">): number =>
  (width - PIANO_KEY_COLUMN_WIDTH) / displayedLength;

export const xOfBeat = (beat: number, view: Pick<RollView, "width" | "displayedLength" | "scrollX">): number =>
  PIANO_KEY_COLUMN_WIDTH + (beat - view.scrollX) * pixelsPerBeat(view);

/** Above or below the rows, the nearest one counts. */
export const positionToTimeAndPitch = ({ x, y }: Point, view: RollView): TimeAndPitch => ({
  time: Math.max(0, (x - PIANO_KEY_COLUMN_WIDTH) / pixelsPerBeat(view) + view.scrollX),
  pitch: nearestPitchAtY(view.rowLayout, y),
});

/** The whole height of its row; a note is drawn a little smaller. Null on a row that isn't visible. */
export function noteRectangle(
  { pitch, startBeats, durationBeats }: Pick<NoteValues, "pitch" | "startBeats" | "durationBeats">,
  view: RollView,
): Rectangle | null {
  const y = visibleRowTop(view.rowLayout, pitch);
  if (y === undefined) return null;
  const width = durationBeats * pixelsPerBeat(view);
  return { x: xOfBeat(startBeats, view), y, width, height: view.rowLayout.rowHeight };
}

export const isInVelocityLane = (y: number, { height, velocityLaneHeight }: RollView): boolean =>
  velocityLaneHeight > 0 && y >= height - velocityLaneHeight;

export const isOnNoteRow = (y: number, { rowLayout }: RollView): boolean => pitchAtY(rowLayout, y) !== undefined;
