import { useLatest } from "@corvane/page/ui";
import { type RefObject, useEffect, useLayoutEffect, useMemo, useRef } from "react";
import { createScrollValueStore, type ScrollValueStore } from "../layout/scrollValueStore.ts";
import type { TrackRow } from "../layout/trackRows.ts";
import { createVisibleRowWindowGetter, type VisibleRowWindow } from "../layout/visibleRows.ts";
import { createRowTurns, type RowTurns } from "./rowTurns.ts";
import { createScrollSaver, saveScroll } from "./saveScroll.ts";

/** How far above and below the view rows are rendered. Each one takes a hundredth of every frame, seen or not. */
const OVERSCAN_PX = 160;

interface ArrangementRowsView {
  readonly projectId: string;
  readonly rows: readonly TrackRow[];
  /** In pixels; 0 until it has been measured. */
  readonly viewportHeight: number;
  readonly contentHeight: number;
  /** As the layout has it. */
  readonly storedScrollY: number;
}

/** Tells which rows to render. When the rows themselves change, there is a new source. */
export interface VisibleRowSource {
  readonly rows: readonly TrackRow[];
  subscribe(listener: () => void): () => void;
  getWindow(): VisibleRowWindow;
}

export interface ArrangementScrollY extends RowTurns {
  /** The element that the browser scrolls. Everything else follows its `scrollTop`. */
  readonly bodyRef: RefObject<HTMLDivElement | null>;
  readonly scrollY: ScrollValueStore;
  /** For the scrollbar. */
  readonly scrollTo: (scrollY: number) => void;
}

export function useArrangementScrollY(view: ArrangementRowsView): ArrangementScrollY {
  const { projectId, rows, viewportHeight, contentHeight, storedScrollY } = view;
  const bodyRef = useRef<HTMLDivElement>(null);
  const owner = useRef(projectId);
  const latest = useLatest(view);
  const { scrollY, saver, moveBody, scrollTo } = useMemo(() => {
    const position = createScrollValueStore(0);
    const save = createScrollSaver((top) => saveScroll(owner.current, { arrangementScrollY: top }));
    let isMoving = false;
    function moveElement() {
      isMoving = false;
      const body = bodyRef.current;
      if (!body) return;
      body.scrollTop = position.get();
      position.set(body.scrollTop);
    }
    /** Answers where the body is then: it ends somewhere. */
    const move = (top: number) => {
      if (!bodyRef.current) return position.get();
      const { contentHeight: height, viewportHeight: shown } = latest.current;
      position.set(Math.max(0, Math.min(top, height - shown)));
      // The browser lays everything out for it. By then, the rows that come into view are there, and it does so once.
      if (!isMoving) queueMicrotask(moveElement);
      isMoving = true;
      return position.get();
    };
    return { scrollY: position, saver: save, moveBody: move, scrollTo: (top: number) => save.schedule(move(top)) };
  }, [latest]);

  // What still waits to be saved belongs to the project that is being left.
  useLayoutEffect(() => {
    owner.current = projectId;
    return saver.flush;
  }, [saver, projectId]);

  // The stored position may be known before the rows are, and without them there is nothing to scroll.
  useLayoutEffect(() => {
    if (viewportHeight <= 0 || saver.isPending()) return;
    const wanted = Math.min(storedScrollY, Math.max(0, contentHeight - viewportHeight));
    if (Math.abs(wanted - scrollY.get()) >= 1) moveBody(wanted);
  }, [saver, scrollY, moveBody, projectId, storedScrollY, contentHeight, viewportHeight]);

  useEffect(() => {
    const body = bodyRef.current;
    if (!body) return undefined;
    const follow = () => {
      const { scrollTop } = body;
      const { contentHeight: height, viewportHeight: shown } = latest.current;
      // Where rows have gone, the browser pushes the view back. Nobody has scrolled then.
      const isPushed = Math.abs(scrollTop - Math.min(scrollY.get(), Math.max(0, height - shown))) < 1;
      scrollY.set(scrollTop);
      if (!isPushed) saver.schedule(scrollTop);
    };
    body.addEventListener("scroll", follow, { passive: true });
    return () => body.removeEventListener("scroll", follow);
  }, [scrollY, saver, latest]);

  const turns = useMemo(() => {
    // At the song's edges there are as many rows as elsewhere: a scroll makes none, it only fills them anew.
    const furthest = contentHeight - viewportHeight - OVERSCAN_PX;
    const getWindow = createVisibleRowWindowGetter(
      () => Math.max(OVERSCAN_PX, Math.min(scrollY.get(), furthest)),
      () => rows,
      () => viewportHeight,
      OVERSCAN_PX,
    );
    const inView = () => ({ top: scrollY.get(), height: viewportHeight });
    return createRowTurns({ rows, subscribe: scrollY.subscribe, getWindow }, inView);
  }, [rows, viewportHeight, contentHeight, scrollY]);
  return { bodyRef, scrollY, scrollTo, ...turns };
}
