/*
 * Lays HTML marks over the drawn roll: the marquee, the edit cursor and the reach of a drag. The
 * marquee takes ready pixels from its store; the other two turn beats into pixels with the same
 * frame that the canvases use, so they stay in line with the drawn notes. A mark that has nothing
 * to show or lies out of view renders null.
 */
import { useSyncExternalStore } from "react";
import { PIANO_KEY_COLUMN_WIDTH, TIMELINE_HEADER_HEIGHT } from "../../../timeline/grid/measures.ts";
import type { MarqueeRectStore } from "../../interaction/marqueeRectStore.ts";
import { visibleRowTop } from "../../model/geometry/rowLayout.ts";
import { type Notes, pixelsPerBeat, xOfBeat } from "../../model/gestures/rollView.ts";
import type { EditCursor } from "../../model/selection/noteSelectionState.ts";
import type { RollFrame } from "../drawing/rollCanvas.ts";

/** Nothing else renders while it grows. */
export function MarqueeBox({ store }: { readonly store: MarqueeRectStore }) {
  const rect = useSyncExternalStore(store.subscribe, store.get);
  if (!rect) return null;
  const { x, y, width, height } = rect;
  return <i className="roll-marquee" style={{ left: x, top: y, width, height }} />;
}

/** Where new notes come. */
export function EditCursorMark({ cursor, frame }: { readonly cursor: EditCursor; readonly frame: RollFrame }) {
  const x = Math.round(xOfBeat(cursor.time, frame));
  const top = visibleRowTop(frame.rowLayout, cursor.pitch);
  // Positions exactly on either edge still show.
  if (x < PIANO_KEY_COLUMN_WIDTH || x > frame.width) return null;
  // A pitch without a visible row, or one scrolled away, loses only the row mark; the vertical
  // line stays, since the time is still in view.
  const isInView = top !== undefined && top >= TIMELINE_HEADER_HEIGHT && top <= frame.height;
  // The inner mark is placed within the line, which itself begins below the header, hence the
  // subtraction. It leaves 2 pixels free above and below: a row 16 high gets a mark of 12.
  return (
    <i className="roll-cursor" style={{ left: x, top: TIMELINE_HEADER_HEIGHT, bottom: 0 }}>
      {isInView && <b style={{ top: top + 2 - TIMELINE_HEADER_HEIGHT, height: frame.rowLayout.rowHeight - 4 }} />}
    </i>
  );
}

/** How far the notes reach that are being dragged, along the ruler, and a line down from where they begin. */
export function DragExtent({ notes, frame }: { readonly notes: Notes; readonly frame: RollFrame }) {
  let [start, end] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const { startBeats, durationBeats } of notes) {
    start = Math.min(start, startBeats);
    end = Math.max(end, startBeats + durationBeats);
  }
  const left = xOfBeat(start, frame);
  // The bar is cut at the key column and at the right edge. If the column were 60 wide and the
  // notes began at 40, the bar would start at 60 and lose 20 of its width, and the start line
  // would be left out.
  const from = Math.max(PIANO_KEY_COLUMN_WIDTH, left);
  const width = Math.min(frame.width, left + (end - start) * pixelsPerBeat(frame)) - from;
  // Written as a negation so that NaN fails too, which the infinite bounds can give when there are
  // no notes.
  if (!(width > 0)) return null;
  return (
    <>
      <i className="roll-extent" style={{ left: from, width }} />
      {left >= PIANO_KEY_COLUMN_WIDTH && <i className="roll-extent-start" style={{ left: Math.round(left) }} />}
    </>
  );
}
