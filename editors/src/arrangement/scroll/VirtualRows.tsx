import { memo, type ReactNode, useMemo, useSyncExternalStore } from "react";
import { type ClipDragState, useClipDragTrackId } from "../clips/drag/clipDragState.ts";
import type { TrackRow } from "../layout/trackRows.ts";
import { visibleRowIndexes } from "../layout/visibleRows.ts";
import type { VisibleRowSource } from "./useArrangementScrollY.ts";

export interface VirtualRowsProps {
  readonly source: VisibleRowSource;
  readonly drag: ClipDragState;
  /** Its header has the keyboard's focus, which would be lost with the row. */
  readonly focusedTrackId: string | null;
  readonly children: (row: TrackRow, index: number) => ReactNode;
}

export const VirtualRows = memo(function VirtualRows({ source, drag, focusedTrackId, children }: VirtualRowsProps) {
  const indexes = useVisibleArrangementRows(source, drag, focusedTrackId);
  // A scroll brings rows and takes others away; those that stay aren't rendered for it.
  const rendered = useMemo(() => new Map<TrackRow, ReactNode>(), [children]);
  return indexes.map((index) => {
    const row = source.rows[index]!;
    if (!rendered.has(row)) rendered.set(row, children(row, index));
    return rendered.get(row);
  });
});

/** The rows in view, the one that a dragged clip is over, and the focused one. */
export function useVisibleArrangementRows(
  source: VisibleRowSource,
  drag: ClipDragState,
  focusedTrackId: string | null,
): readonly number[] {
  const window = useSyncExternalStore(source.subscribe, source.getWindow);
  const draggedTrackId = useClipDragTrackId(drag);
  const kept = [draggedTrackId, focusedTrackId].map((id) =>
    id === null ? -1 : source.rows.findIndex(({ trackId }) => trackId === id),
  );
  return visibleRowIndexes(window, kept);
}
