/*
 * Measures an element's client size before the first paint and again when it is resized, until the
 * component is unmounted.
 */
import { type RefObject, useLayoutEffect, useState } from "react";

export interface MeasuredSize {
  readonly width: number;
  readonly height: number;
}

/** Null until the element has been laid out. */
export function useMeasuredSize(element: RefObject<HTMLElement | null>): MeasuredSize | null {
  const [size, setSize] = useState<MeasuredSize | null>(null);
  useLayoutEffect(() => {
    const measured = element.current;
    if (!measured) return undefined;
    const measure = () => {
      const { clientWidth: width, clientHeight: height } = measured;
      // Hands back the held object when nothing has changed, so that React has no new state to
      // render.
      setSize((held) => (held?.width === width && held.height === height ? held : { width, height }));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(measured);
    return () => observer.disconnect();
  }, [element]);
  return size;
}
