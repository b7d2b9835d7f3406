import { Fragment, memo, type ReactNode, type SyntheticEvent, useMemo, useState, useSyncExternalStore } from "react";
import { type ClipDragState, useClipDragTrackId } from "../clips/drag/clipDragState.ts";
import type { TrackRow } from "../layout/trackRows.ts";
import { visibleRowIndexes } from "../layout/visibleRows.ts";
import { fillRowSlots, type RowSlot } from "./rowSlots.ts";
import type { VisibleRowSource } from "./useArrangementScrollY.ts";

interface VirtualRowsProps {
  readonly source: VisibleRowSource;
  readonly drag: ClipDragState;
  /** The track whose header has the keyboard focus. Its row stays rendered out of view, or the focus would be lost. */
  readonly focusedTrackId: string | null;
  /** Renders a row. Its slot is reused for other rows, and keeps its number. */
  readonly children: (row: TrackRow, slot: number) => ReactNode;
}

export const VirtualRows = memo(function VirtualRows({ source, drag, focusedTrackId, children }: VirtualRowsProps) {
  const { rows } = source;
  const rowByTrack = useMemo(() => new Map(rows.map((row) => [row.trackId, row])), [rows]);
  const wanted = useVisibleArrangementRows(source, drag, focusedTrackId).map((index) => rows[index]!.trackId);
  const [known, setSlots] = useState<readonly RowSlot[]>([]);
  const slots = fillRowSlots(known, wanted, (trackId) => rowByTrack.has(trackId));
  if (slots !== known) setSlots(slots);

  function noteTouch({ target }: SyntheticEvent) {
    const touched = (target as Element).closest<HTMLElement>("[data-track-id]")?.dataset.trackId;
    setSlots((before) =>
      before.some(({ trackId, isTouched }) => trackId === touched && !isTouched)
        ? before.map((slot) => (slot.trackId === touched ? { ...slot, isTouched: true } : slot))
        : before,
    );
  }
  // Slots that still show the same row keep their element, so that React skips them.
  const rendered = useMemo(() => new Map<number, { readonly row: TrackRow; readonly node: ReactNode }>(), [children]);
  return (
    <div
      className="virtual-rows"
      onPointerDownCapture={noteTouch}
      onKeyDownCapture={noteTouch}
      onFocusCapture={noteTouch}
    >
      {slots.map(({ id, trackId }) => {
        const row = rowByTrack.get(trackId)!;
        const last = rendered.get(id);
        if (last?.row === row) return last.node;
        const node = <Fragment key={id}>{children(row, id)}</Fragment>;
        rendered.set(id, { row, node });
        return node;
      })}
    </div>
  );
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
