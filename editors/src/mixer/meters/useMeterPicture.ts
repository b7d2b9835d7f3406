import { type RefObject, useLayoutEffect, useRef } from "react";
import { useAppliedThemeId } from "../../pianoRoll/view/colors/useThemeColors.ts";
import { prepareHiDpiCanvas } from "../../pianoRoll/view/drawing/rollCanvas.ts";

export interface MeterBrush {
  readonly context: CanvasRenderingContext2D;
  readonly width: number;
  readonly height: number;
  /** The canvas's own text colour. */
  readonly color: string;
}

/**
 * Draws a meter on a canvas that fills its parent, now and whenever size or colours change. Answers how to draw it once
 * more. A moving canvas costs the page next to nothing; any other moving element has all around it painted anew.
 */
export function useMeterPicture(
  canvas: RefObject<HTMLCanvasElement | null>,
  color: string,
  paint: (brush: MeterBrush) => void,
): RefObject<() => void> {
  const draw = useRef(() => {});
  const themeId = useAppliedThemeId();
  useLayoutEffect(() => {
    const element = canvas.current!;
    const frame = element.parentElement!;
    const size = { width: 0, height: 0 };
    let resolved = "";
    draw.current = () => {
      if (size.height === 0) return;
      const context = prepareHiDpiCanvas(element, size.width, size.height);
      resolved ||= getComputedStyle(element).color;
      if (context) paint({ context, ...size, color: resolved });
    };
    const sizes = new ResizeObserver(() => {
      size.width = frame.clientWidth;
      size.height = frame.clientHeight;
      draw.current();
    });
    sizes.observe(frame);
    return () => sizes.disconnect();
  }, [canvas, color, themeId, paint]);
  return draw;
}
