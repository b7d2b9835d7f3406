/*
 * Gathers wheel events over the arrangement and applies them at most once per animation frame, as
 * either a zoom or a sideways scroll. The listener adds each event to a shared accumulator and
 * requests a frame if none is waiting; the frame then takes the sums and hands the result to the
 * horizontal scroll object. The lanes' rectangle is kept between frames and serves both as the
 * zoom's anchor and as the width for panning.
 */
import type { MeterOrUnits } from "@corvane/midi-shared";
import { useLatest } from "@corvane/page/ui";
import { type RefObject, useEffect } from "react";
import { isFollowingPlayback } from "../../timeline/scroll/followingView.ts";
import {
  accumulateWheelEvent,
  createWheelAccumulator,
  resetWheelAccumulator,
  takeWheelAmounts,
} from "../../timeline/wheel/wheelAccumulator.ts";
import { zoomDisplayedBarsByWheel } from "../../timeline/wheel/wheelZoom.ts";
import { panArrangementScrollX, zoomAnchorRatio } from "../layout/timelineView.ts";
import type { ArrangementScrollX } from "./useArrangementScrollX.ts";

interface ArrangementWheelOptions {
  readonly rootRef: RefObject<HTMLElement | null>;
  readonly lanesViewportRef: RefObject<HTMLElement | null>;
  readonly scroll: ArrangementScrollX;
  readonly contentEndBeats: number;
  readonly timeSignature: MeterOrUnits;
}

/**
 * In milliseconds between two events. Events 150 ms apart count as one turn however long they go
 * on, while a gap of 250 ms starts a new one and measures again.
 */
const WHEEL_PAUSE_MS = 200;

/** The wheel scrolls through time, and zooms while Ctrl or Cmd is held. Up and down, the page scrolls by itself. */
export function useArrangementWheel(options: ArrangementWheelOptions): void {
  const latest = useLatest(options);
  const { rootRef, scroll } = options;
  useEffect(() => {
    const root = rootRef.current;
    if (!root) return undefined;
    const gathered = createWheelAccumulator();
    let frame = 0;
    /** The lanes' place in the window, measured once for each turn of the wheel. */
    let viewport: DOMRect | undefined;
    // Lies infinitely far back, so the first event is sure to measure.
    let turnedAt = Number.NEGATIVE_INFINITY;

    function flush() {
      // Cleared first, so that the next wheel event can request a frame again.
      frame = 0;
      const { zoom, panX, clientX } = takeWheelAmounts(gathered);
      const { contentEndBeats, timeSignature } = latest.current;
      const zoomBars = scroll.arrangementZoomBarsRef.current;
      // Zoom goes first: when one frame has gathered both, its sideways amount isn't applied.
      if (zoom !== 0) {
        const anchor = zoomAnchorRatio(isFollowingPlayback(), clientX, viewport);
        scroll.zoomByWheel(zoomDisplayedBarsByWheel(zoomBars, zoom), anchor);
      } else if (panX !== 0 && viewport && viewport.width > 0) {
        const scrollX = panArrangementScrollX({
          zoomBars,
          scrollX: scroll.arrangementScrollX.get(),
          panPixels: panX,
          viewportWidth: viewport.width,
          contentEndBeats,
          timeSignature,
        });
        scroll.stopFollowingPlayback();
        scroll.setLocalArrangementScrollX(scrollX);
        scroll.scheduleArrangementScrollXPersist();
      }
      scroll.setIsArrangementScrolling(false);
    }

    function gather(event: WheelEvent) {
      // An event that the accumulator turns down keeps its default action, such as the page's
      // vertical scroll.
      if (!accumulateWheelEvent(gathered, event)) return;
      event.preventDefault();
      event.stopPropagation();
      // Measuring in every frame would force the browser into a second layout.
      if (event.timeStamp - turnedAt > WHEEL_PAUSE_MS) {
        viewport = latest.current.lanesViewportRef.current?.getBoundingClientRect();
      }
      turnedAt = event.timeStamp;
      if (frame !== 0) return;
      scroll.setIsArrangementScrolling(true);
      frame = requestAnimationFrame(flush);
    }
    // Only a listener that isn't passive can prevent the browser's own scroll.
    root.addEventListener("wheel", gather, { passive: false });
    return () => {
      root.removeEventListener("wheel", gather);
      // A cancelled flush can't clear the scrolling flag any more, so it is cleared below.
      cancelAnimationFrame(frame);
      resetWheelAccumulator(gathered);
      scroll.setIsArrangementScrolling(false);
    };
  }, [rootRef, scroll, latest]);
}
