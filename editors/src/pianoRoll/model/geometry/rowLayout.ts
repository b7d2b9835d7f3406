import { TIMELINE_HEADER_HEIGHT } from "../../../timeline/grid/measures.ts";
import { PIANO_ROLL_HIGHEST_PITCH, PIANO_ROLL_LOWEST_PITCH, uniquePitchesDescending } from "./pitches.ts";

/** At note zoom 1. */
export const BASE_ROW_HEIGHT = 16;

export const rowHeightForZoom = (noteZoom: number): number => BASE_ROW_HEIGHT * noteZoom;

/** Which pitch stands where. Rows count from the top. */
export interface RowLayout {
  /** Only the pitches that are used have a row. */
  readonly folded: boolean;
  readonly rowHeight: number;
  /** In pixels. */
  readonly scrollY: number;
  readonly gridTop: number;
  readonly firstVisibleRow: number;
  readonly lastVisibleRow: number;
  /** The same for layouts with the same rows. */
  readonly key: string;
  readonly rowPitches: readonly number[];
  readonly rowIndexByPitch: ReadonlyMap<number, number>;
}

interface RowLayoutOptions {
  /** From the header's top to where the rows end. */
  readonly viewportHeight: number;
  readonly scrollY: number;
  readonly noteZoom: number;
  /** The pitches to fold to; without any, the rows aren't folded. */
  readonly foldedPitches?: readonly number[] | null;
}

type Rows = Pick<RowLayout, "folded" | "key" | "rowPitches" | "rowIndexByPitch">;

export function buildRowLayout({ viewportHeight, scrollY, noteZoom, foldedPitches }: RowLayoutOptions): RowLayout {
  const rows = foldedPitches?.length ? foldedRows(foldedPitches) : ALL_ROWS;
  const rowHeight = rowHeightForZoom(noteZoom);
  const scroll = Number.isFinite(scrollY) ? Math.max(0, scrollY) : 0;
  const lastRow = rows.rowPitches.length - 1;
  const hasHeight = rowHeight > 0;
  const firstVisibleRow = hasHeight ? Math.max(0, Math.min(lastRow, Math.floor(scroll / rowHeight))) : 0;
  const span = hasHeight ? Math.ceil((viewportHeight - TIMELINE_HEADER_HEIGHT) / rowHeight) + 2 : 0;
  return {
    ...rows,
    rowHeight,
    scrollY: scroll,
    gridTop: TIMELINE_HEADER_HEIGHT,
    firstVisibleRow,
    lastVisibleRow: Math.max(firstVisibleRow, Math.min(lastRow, firstVisibleRow + span)),
  };
}

export const rowsHeight = ({ rowPitches, rowHeight }: RowLayout): number => rowPitches.length * rowHeight;

export const maxScrollY = (layout: RowLayout, visibleHeight: number): number =>
  Math.max(0, rowsHeight(layout) - Math.max(0, visibleHeight));

export const rowOfPitch = (layout: RowLayout, pitch: number): number | undefined => layout.rowIndexByPitch.get(pitch);

const pitchOfRow = (layout: RowLayout, row: number): number | undefined => layout.rowPitches[row];

/** What lies above or below the rows counts as the nearest one. */
export function nearestPitchOfRow({ rowPitches }: RowLayout, row: number): number {
  return rowPitches[Math.max(0, Math.min(rowPitches.length - 1, Math.floor(row)))]!;
}

export const rowTop = ({ gridTop, rowHeight, scrollY }: RowLayout, row: number): number =>
  gridTop + row * rowHeight - scrollY;

export function visibleRowTop(layout: RowLayout, pitch: number): number | undefined {
  const row = rowOfPitch(layout, pitch);
  return row === undefined || row < layout.firstVisibleRow || row > layout.lastVisibleRow
    ? undefined
    : rowTop(layout, row);
}

const rowAtY = ({ gridTop, rowHeight, scrollY }: RowLayout, y: number): number =>
  rowHeight > 0 ? Math.floor((y - gridTop + scrollY) / rowHeight) : 0;

export const nearestPitchAtY = (layout: RowLayout, y: number): number => nearestPitchOfRow(layout, rowAtY(layout, y));

export const pitchAtY = (layout: RowLayout, y: number): number | undefined =>
  y < layout.gridTop ? undefined : pitchOfRow(layout, rowAtY(layout, y));

interface VisibleRow {
  readonly row: number;
  readonly pitch: number;
  readonly top: number;
}

export function visibleRows(layout: RowLayout): readonly VisibleRow[] {
  const { firstVisibleRow, lastVisibleRow, rowPitches } = layout;
  return rowPitches.slice(firstVisibleRow, lastVisibleRow + 1).map((pitch, index) => {
    const row = firstVisibleRow + index;
    return { row, pitch, top: rowTop(layout, row) };
  });
}

/** Whether another octave begins below the row. */
export function hasOctaveBelow({ rowPitches }: RowLayout, row: number): boolean {
  const pitch = rowPitches[row]!;
  return Math.floor(pitch / 12) !== Math.floor((rowPitches[row + 1] ?? pitch - 1) / 12);
}

/** Where a pitch stands, in rows from the top; one without a row stands where the nearest one does. */
export function rowPositionOfPitch({ folded, rowPitches }: RowLayout, pitch: number): number {
  if (!folded) return PIANO_ROLL_HIGHEST_PITCH - pitch;
  let nearest = 0;
  for (const [row, other] of rowPitches.entries()) {
    if (Math.abs(other - pitch) < Math.abs(rowPitches[nearest]! - pitch)) nearest = row;
  }
  return nearest + 0.5;
}

export const pitchAtRowPosition = (layout: RowLayout, position: number): number =>
  layout.folded ? nearestPitchOfRow(layout, position) : PIANO_ROLL_HIGHEST_PITCH - position;

/** Where so many semitones up or down lead: on folded rows to the next one from there on, or else to the last. */
export function pitchAfterStep({ folded, rowPitches }: RowLayout, pitch: number, semitones: number): number {
  const target = pitch + semitones;
  if (!folded || semitones === 0) return target;
  return semitones > 0
    ? (rowPitches.findLast((shown) => shown >= target) ?? rowPitches[0]!)
    : (rowPitches.find((shown) => shown <= target) ?? rowPitches.at(-1)!);
}

const ALL_ROWS = rowsOf(
  Array.from(
    { length: PIANO_ROLL_HIGHEST_PITCH - PIANO_ROLL_LOWEST_PITCH + 1 },
    (_, row) => PIANO_ROLL_HIGHEST_PITCH - row,
  ),
  "pitch",
);

function foldedRows(pitches: readonly number[]): Rows {
  const rowPitches = uniquePitchesDescending(pitches);
  // Pitches that aren't numbers leave nothing to fold to.
  return rowPitches.length > 0 ? rowsOf(rowPitches, `fold:${rowPitches.join(",")}`) : ALL_ROWS;
}

function rowsOf(rowPitches: readonly number[], key: string): Rows {
  return {
    folded: key !== "pitch",
    key,
    rowPitches,
    rowIndexByPitch: new Map(rowPitches.map((pitch, row) => [pitch, row])),
  };
}
