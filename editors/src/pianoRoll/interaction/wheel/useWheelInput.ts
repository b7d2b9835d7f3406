/*
 * Wheel events are added up as they arrive and applied at most once per animation frame, with the
 * options of that moment. A frame's sum either zooms, scrolls the rows or pans in time. Time is
 * kept in beats, while the zoom is stored as a number of bars in the composition store, so both
 * zooming and panning convert with the active time signature. Whoever owns the scroll position
 * gets it through the callbacks, already clamped.
 */
import { barsToBeats } from "@corvane/midi-shared";
import { compositionStore, getAppView } from "@corvane/page/appState";
import { getActiveTimeSignature } from "@corvane/page/project/read";
import { useLatest } from "@corvane/page/ui";
import { type Dispatch, type RefObject, type SetStateAction, useEffect } from "react";
import { PIANO_KEY_COLUMN_WIDTH, visibleRowsHeight } from "../../../timeline/grid/measures.ts";
import { isFollowingPlayback } from "../../../timeline/scroll/followingView.ts";
import {
  accumulateWheelEvent,
  createWheelAccumulator,
  takeWheelAmounts,
  type WheelAmounts,
} from "../../../timeline/wheel/wheelAccumulator.ts";
import { anchoredScrollX, wheelAnchorRatio, zoomDisplayedBarsByWheel } from "../../../timeline/wheel/wheelZoom.ts";
import { maxScrollY, type RowLayout } from "../../model/geometry/rowLayout.ts";
import { clampScrollXBeats } from "../../model/layout/viewport.ts";

interface WheelInputOptions {
  readonly containerRef: RefObject<HTMLElement | null>;
  readonly rowLayout: RowLayout;
  readonly velocityLaneHeight: number;
  readonly scrollX: number;
  readonly totalLength: number;
  /** With the length that is shown from now on, in beats. */
  readonly onScrollXChange: (beat: number, displayedLength: number) => void;
  readonly setScrollY: Dispatch<SetStateAction<number>>;
}

/**
 * Smaller changes count as none, so a wheel that goes on turning at a limit writes nothing.
 */
const [SMALLEST_ZOOM_BARS, SMALLEST_PAN_BEATS] = [1e-6, 1e-9];

/** The wheel scrolls the piano roll, and zooms it in time while Ctrl or Cmd is held. */
export function useWheelInput(options: WheelInputOptions): void {
  const latest = useLatest(options);
  const { containerRef } = options;
  useEffect(() => {
    const container = containerRef.current;
    if (!container) return undefined;
    const gathered = createWheelAccumulator();
    let frame = 0;
    const flush = () => {
      // Cleared first, so that the next event asks for a new frame.
      frame = 0;
      flushWheelInput(takeWheelAmounts(gathered), container.getBoundingClientRect(), latest.current);
    };
    const gather = (event: WheelEvent) => {
      accumulateWheelEvent(gathered, event, { claimVertical: true });
      // Otherwise the browser would scroll the page, or zoom it while Ctrl is held.
      event.preventDefault();
      event.stopPropagation();
      // 0 means that no frame is waiting; later events before the flush only add to the sum.
      frame ||= requestAnimationFrame(flush);
    };
    // The browser lets a wheel be taken only by a listener that says so.
    container.addEventListener("wheel", gather, { passive: false });
    return () => {
      container.removeEventListener("wheel", gather);
      // What was gathered but not yet applied is dropped, as the container may be gone.
      cancelAnimationFrame(frame);
    };
  }, [containerRef, latest]);
}

/** One of three things a frame: a hand that zooms also trembles sideways. */
export function flushWheelInput(
  { zoom, panX, panY, clientX }: WheelAmounts,
  container: Pick<DOMRect, "left" | "width" | "height">,
  options: Omit<WheelInputOptions, "containerRef">,
): void {
  const gridWidth = container.width - PIANO_KEY_COLUMN_WIDTH;
  if (zoom !== 0) {
    zoomByWheel(zoom, wheelAnchorRatio(clientX, container.left + PIANO_KEY_COLUMN_WIDTH, gridWidth), options);
  } else if (panY !== 0 && Math.abs(panY) >= Math.abs(panX)) {
    const last = maxScrollY(options.rowLayout, visibleRowsHeight(container.height, options.velocityLaneHeight));
    // When all rows fit, `last` is 0 and nothing is set. The update works on the state's newest
    // value, since two frames can pass before a render.
    if (last > 0) options.setScrollY((scrollY) => Math.min(last, Math.max(0, scrollY + panY)));
  } else if (panX !== 0 && gridWidth > 0) {
    // A pan of 400 pixels on a grid 800 wide is a share of 0.5, which moves 8 beats when 16 are
    // shown.
    panByWheel(panX / gridWidth, options);
  }
}

type TimeView = Pick<WheelInputOptions, "scrollX" | "totalLength" | "onScrollXChange">;

function zoomByWheel(delta: number, anchorRatio: number, { scrollX, totalLength, onScrollXChange }: TimeView): void {
  const { activeCompositionSettings, setCompositionSettings } = compositionStore.getState();
  const { displayedBars } = activeCompositionSettings;
  const next = zoomDisplayedBarsByWheel(displayedBars, delta);
  if (Math.abs(next - displayedBars) < SMALLEST_ZOOM_BARS) return;
  // Comes before the check for playback, since a zoom counts then too; only the scrolling is left
  // to the view that follows.
  setCompositionSettings({ displayedBars: next });
  if (isFollowingPlayback()) return;
  const [displayedBeats, nextDisplayedBeats] = [shownBeats(displayedBars), shownBeats(next)];
  // With `scrollX` 8, 16 beats shown and a ratio of 0.5, beat 16 is under the pointer. If 8 beats
  // are shown next, `scrollX` must become 12 to keep it there.
  const anchored = anchoredScrollX({ scrollX, anchorRatio, displayedBeats, nextDisplayedBeats });
  // The new length goes along, because the one that the caller rendered with is still that from
  // before the zoom.
  onScrollXChange(clampScrollXBeats(anchored, totalLength, nextDisplayedBeats), nextDisplayedBeats);
}

/** By a share of what is shown. */
function panByWheel(share: number, { scrollX, totalLength, onScrollXChange }: TimeView): void {
  // Read from the store and not from the options, so a zoom in an earlier frame counts even before
  // a render.
  const displayed = shownBeats(compositionStore.getState().activeCompositionSettings.displayedBars);
  const next = clampScrollXBeats(scrollX + share * displayed, totalLength, displayed);
  if (Math.abs(next - scrollX) >= SMALLEST_PAN_BEATS) onScrollXChange(next, displayed);
}

const shownBeats = (bars: number): number => barsToBeats(bars, getActiveTimeSignature(getAppView()));
