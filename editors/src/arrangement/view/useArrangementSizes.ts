/*
 * Keeps the widths of two elements and the height of a third as state for the render. The layout
 * effect measures once before the browser paints, and a ResizeObserver asks for later measurements
 * through an animation frame.
 */
import { type RefObject, useLayoutEffect, useState } from "react";

/** In pixels; 0 until they have been measured. */
interface ArrangementSizes {
  readonly rootWidth: number;
  readonly laneWidth: number;
  readonly bodyHeight: number;
}

interface MeasuredElements {
  readonly rootRef: RefObject<HTMLElement | null>;
  readonly lanesViewportRef: RefObject<HTMLElement | null>;
  readonly bodyRef: RefObject<HTMLElement | null>;
}

/** Measured at most once a frame, however many of the three change. */
export function useArrangementSizes({ rootRef, lanesViewportRef, bodyRef }: MeasuredElements): ArrangementSizes {
  const [sizes, setSizes] = useState<ArrangementSizes>({ rootWidth: 0, laneWidth: 0, bodyHeight: 0 });
  useLayoutEffect(() => {
    const [root, lanes, body] = [rootRef.current, lanesViewportRef.current, bodyRef.current];
    // The refs are read only when the effect runs, so the three elements have to be mounted by the
    // first commit.
    if (!root || !lanes || !body) return undefined;
    let frame = 0;
    const measure = () => {
      frame = 0;
      const next = { rootWidth: root.clientWidth, laneWidth: lanes.clientWidth, bodyHeight: body.clientHeight };
      // Giving back the held object tells React that nothing changed, and no render follows.
      setSizes((held) =>
        held.rootWidth === next.rootWidth && held.laneWidth === next.laneWidth && held.bodyHeight === next.bodyHeight
          ? held
          : next,
      );
    };
    measure();
    const observer = new ResizeObserver(() => {
      // Frame numbers are never 0, so a frame that is already pending is kept until measure sets
      // it back.
      frame ||= requestAnimationFrame(measure);
    });
    for (const element of [root, lanes, body]) observer.observe(element);
    return () => {
      observer.disconnect();
      cancelAnimationFrame(frame);
    };
  }, [rootRef, lanesViewportRef, bodyRef]);
  return sizes;
}
