/*
 * Keeps the zoom and scroll of the source view and turns the wheel into changes of them.
 * useSourceView stores both, measures the detail view and hands out a view clamped to the file,
 * together with scrollTo and zoomTo. useSourceWheel gathers the wheel's travel and, once a frame,
 * passes it to these two, reading the latest source from a ref so that its listener can stay
 * attached between renders.
 */
import { type RefObject, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import {
  type ClipView,
  clampScrollOffset,
  horizontalWheelPixels,
  INITIAL_VIEWPORT_WIDTH_PX,
  panFromWheel,
  verticalWheelPixels,
  visibleSeconds,
  type ZoomAnchorPlace,
  zoomAnchorSeconds,
  zoomAroundAnchor,
  zoomFromWheel,
} from "./clipView.ts";

export interface SourceView {
  readonly view: ClipView;
  /** How much of the file the view shows. */
  readonly visible: number;
  /** Of the detail view, in pixels. */
  readonly width: number;
  readonly scrollTo: (seconds: number) => void;
  readonly zoomTo: (zoom: number, anchorSeconds: number) => void;
}

/** What of a file is shown. It begins with all of it. */
export function useSourceView(assetSeconds: number, viewport: RefObject<HTMLElement | null>): SourceView {
  const [{ zoom, viewStart }, setPlace] = useState({ zoom: 1, viewStart: 0 });
  const width = useWidth(viewport);
  const visible = visibleSeconds({ assetSeconds, zoom });
  // Clamped again here because the file's length can change after the start was stored. The memo
  // keeps the object the same between renders, and SourceEditor's slicing of peaks relies on that.
  const view = useMemo(
    () => ({ assetSeconds, zoom, viewStart: clampScrollOffset(viewStart, assetSeconds, visible) }),
    [assetSeconds, zoom, viewStart, visible],
  );
  return {
    view,
    visible,
    width,
    scrollTo: (seconds) => setPlace({ zoom, viewStart: clampScrollOffset(seconds, assetSeconds, visible) }),
    zoomTo: (next, anchor) => setPlace(zoomAroundAnchor(view, next, anchor)),
  };
}

function useWidth(element: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(INITIAL_VIEWPORT_WIDTH_PX);
  useLayoutEffect(() => {
    const measured = element.current;
    if (!measured) return undefined;
    // Never below one pixel, so a hidden or collapsed view gives no zero to divide by.
    const measure = () => setWidth(Math.max(INITIAL_VIEWPORT_WIDTH_PX, Math.round(measured.clientWidth)));
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(measured);
    return () => observer.disconnect();
  }, [element]);
  return width;
}

interface WheelAreas {
  readonly editor: RefObject<HTMLElement | null>;
  readonly overview: RefObject<HTMLElement | null>;
  readonly viewport: RefObject<HTMLElement | null>;
}

const SMALLEST_TRAVEL = 1e-6;
const SMALLEST_ZOOM_STEP = 1e-9;

/** Pinching zooms, swiping pans, both once a frame; the plain wheel stays the page's. */
export function useSourceWheel({ editor, overview, viewport }: WheelAreas, source: SourceView): void {
  const latest = useRef(source);
  useEffect(() => {
    latest.current = source;
  });
  useEffect(() => {
    const element = editor.current;
    if (!element) return undefined;
    let travel = { dx: 0, dy: 0 };
    let pointer: ZoomAnchorPlace["pointer"] = null;
    let frame = 0;

    // Zoom wins if both kinds of travel came in one frame; the sideways part is then dropped. A dy
    // of -100 at zoom 2 gives 2 × exp(0.35), about 2.84.
    function applyTravel() {
      const { dx, dy } = travel;
      travel = { dx: 0, dy: 0 };
      // Cleared so that the next wheel event can ask for a frame again.
      frame = 0;
      const { view, width, zoomTo, scrollTo } = latest.current;
      if (Math.abs(dy) >= SMALLEST_TRAVEL) {
        const zoom = zoomFromWheel(view.zoom, dy);
        const boxOf = (area: RefObject<HTMLElement | null>) => area.current?.getBoundingClientRect() ?? null;
        const place = { pointer, overview: boxOf(overview), viewport: boxOf(viewport) };
        // At either zoom limit nothing changes, and no render is caused.
        if (Math.abs(zoom - view.zoom) >= SMALLEST_ZOOM_STEP) zoomTo(zoom, zoomAnchorSeconds(place, view));
      } else if (Math.abs(dx) >= SMALLEST_TRAVEL) {
        const viewStart = panFromWheel(view, dx, width);
        if (viewStart !== view.viewStart) scrollTo(viewStart);
      }
    }
    function onWheel(event: WheelEvent) {
      const isZoom = event.ctrlKey || event.metaKey;
      const pixels = isZoom ? verticalWheelPixels(event) : horizontalWheelPixels(event);
      // Returning before preventDefault is what leaves the plain vertical wheel to the page.
      if (pixels === 0) return;
      event.preventDefault();
      if (isZoom) {
        travel.dy += pixels;
        pointer = { clientX: event.clientX, clientY: event.clientY };
      } else {
        travel.dx += pixels;
      }
      // Further events before the frame only add to the travel.
      frame ||= requestAnimationFrame(applyTravel);
    }
    // A passive listener couldn't prevent the browser's own zooming and scrolling.
    element.addEventListener("wheel", onWheel, { passive: false });
    return () => {
      element.removeEventListener("wheel", onWheel);
      cancelAnimationFrame(frame);
    };
  }, [editor, overview, viewport]);
}
