// Rows are rendered before a scroll brings them into view. A track's header and its lane take the browser several
// milliseconds each, so the two lists take turns, one row a frame, and skip the frames in which the view scrolls.

import { startFrameStep } from "@corvane/page/ui";
import { computeVisibleRowWindow, type VisibleRowWindow } from "../layout/visibleRows.ts";
import type { VisibleRowSource } from "./useArrangementScrollY.ts";

/** A list that is more rows behind than this no longer waits for its turn. */
const MOST_BEHIND = 2;

interface RowList extends VisibleRowSource {
  shown: VisibleRowWindow;
  readonly listeners: Set<() => void>;
}

export interface RowTurns {
  readonly headerRows: VisibleRowSource;
  readonly laneRows: VisibleRowSource;
}

/** The source's rows as two lists that follow it in turns. Rows that are in view already appear at once. */
export function createRowTurns(
  source: VisibleRowSource,
  inView: () => { readonly top: number; readonly height: number },
): RowTurns {
  let stopStep: (() => void) | null = null;
  let hasScrolled = false;
  let stopFollowing = () => {};

  function createList(): RowList {
    const list: RowList = {
      rows: source.rows,
      shown: source.getWindow(),
      listeners: new Set(),
      getWindow: () => list.shown,
      subscribe(listener) {
        list.listeners.add(listener);
        if (listenerCount() === 1) {
          stopFollowing = source.subscribe(follow);
          // The stored scroll position was set before there was a listener.
          follow();
        }
        return () => {
          list.listeners.delete(listener);
          if (listenerCount() > 0) return;
          stopFollowing();
          stopTurns();
        };
      },
    };
    return list;
  }
  const [headerRows, laneRows] = [createList(), createList()];
  const lists = [headerRows, laneRows];
  const listenerCount = () => headerRows.listeners.size + laneRows.listeners.size;

  function behind({ shown }: RowList): number {
    const { startIndex, endIndex } = source.getWindow();
    return Math.max(Math.abs(startIndex - shown.startIndex), Math.abs(endIndex - shown.endIndex));
  }

  function show(list: RowList, shown: VisibleRowWindow) {
    list.shown = shown;
    for (const listener of list.listeners) listener();
  }

  function follow() {
    hasScrolled = true;
    const { top, height } = inView();
    const needed = computeVisibleRowWindow(source.rows, top, height, 0);
    for (const list of lists) {
      const { startIndex, endIndex } = list.shown;
      if (needed.startIndex < startIndex || needed.endIndex > endIndex) show(list, source.getWindow());
    }
    if (lists.some((list) => behind(list) > 0)) stopStep ??= startFrameStep(takeTurn);
  }

  function takeTurn() {
    const waiting = lists.filter((list) => behind(list) > 0).sort((one, other) => behind(other) - behind(one));
    const urgent = waiting.filter((list) => behind(list) > MOST_BEHIND);
    const next = urgent.length > 0 || hasScrolled ? urgent : waiting.slice(0, 1);
    hasScrolled = false;
    for (const list of next) show(list, oneRowOn(list.shown, source.getWindow()));
    if (waiting.length === 0) stopTurns();
  }

  function stopTurns() {
    stopStep?.();
    stopStep = null;
  }
  return { headerRows, laneRows };
}

const oneRowOn = (shown: VisibleRowWindow, wanted: VisibleRowWindow): VisibleRowWindow => ({
  startIndex: shown.startIndex + Math.sign(wanted.startIndex - shown.startIndex),
  endIndex: shown.endIndex + Math.sign(wanted.endIndex - shown.endIndex),
});
