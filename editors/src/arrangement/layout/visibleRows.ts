// Only the rows in view are rendered, and some above and below, so that a scroll doesn't run into nothing.

import { findRowIndexAt, type TrackRow } from "./trackRows.ts";

export const ARRANGEMENT_ROW_OVERSCAN_PX = 480;
/** Until the view has been measured. */
export const DEFAULT_ROW_VIEWPORT_HEIGHT_PX = 1600;

/** Both ends included; without rows the end is before the start. */
export interface VisibleRowWindow {
  readonly startIndex: number;
  readonly endIndex: number;
}

type RowSpans = readonly Pick<TrackRow, "top" | "bottom">[];

export function computeVisibleRowWindow(
  rows: RowSpans,
  scrollTop: number,
  viewportHeight: number,
  overscan = ARRANGEMENT_ROW_OVERSCAN_PX,
): VisibleRowWindow {
  if (rows.length === 0) return { startIndex: 0, endIndex: -1 };
  const [top, extra] = [atLeastZero(scrollTop), atLeastZero(overscan)];
  const height = viewportHeight > 0 ? viewportHeight : DEFAULT_ROW_VIEWPORT_HEIGHT_PX;
  return {
    startIndex: findRowIndexAt(rows, Math.max(0, top - extra)),
    endIndex: findRowIndexAt(rows, top + height + extra),
  };
}

/** The same window for as long as it holds the same rows: who follows it renders only when it moves. */
export function createVisibleRowWindowGetter(
  scrollTop: () => number,
  rows: () => RowSpans,
  viewportHeight: () => number,
  overscan?: number,
): () => VisibleRowWindow {
  let latest: VisibleRowWindow = { startIndex: 0, endIndex: -1 };
  return () => {
    const next = computeVisibleRowWindow(rows(), scrollTop(), viewportHeight(), overscan);
    if (next.startIndex !== latest.startIndex || next.endIndex !== latest.endIndex) latest = next;
    return latest;
  };
}

/** The window's rows, then those that must stay although they are out of view. */
export function visibleRowIndexes(
  { startIndex, endIndex }: VisibleRowWindow,
  kept: readonly number[],
): readonly number[] {
  const inWindow = Array.from({ length: Math.max(0, endIndex - startIndex + 1) }, (_, offset) => startIndex + offset);
  return [...new Set([...inWindow, ...kept.filter((index) => index >= 0)])];
}

const atLeastZero = (value: number): number => (Number.isFinite(value) ? Math.max(0, value) : 0);
