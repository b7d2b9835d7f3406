import { type RefObject, useLayoutEffect, useRef } from "react";
import { useAppliedThemeId } from "../../pianoRoll/view/colors/useThemeColors.ts";

/** In CSS pixels. */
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
    let brush: MeterBrush | null = null;
    draw.current = () => {
      if (!brush) return;
      brush.context.clearRect(0, 0, brush.width, brush.height);
      paint(brush);
    };
    const sizes = new ResizeObserver(() => {
      const { clientWidth: width, clientHeight: height } = frame;
      const context = width > 0 && height > 0 ? element.getContext("2d") : null;
      if (!context) return;
      // As sharp as the screen.
      const ratio = globalThis.devicePixelRatio || 1;
      const [across, down] = [Math.round(width * ratio), Math.round(height * ratio)];
      // To set its size makes a new picture of it, also when it is the same.
      if (element.width !== across) element.width = across;
      if (element.height !== down) element.height = down;
      context.setTransform(ratio, 0, 0, ratio, 0, 0);
      brush = { context, width, height, color: getComputedStyle(element).color };
      draw.current();
    });
    sizes.observe(frame);
    return () => sizes.disconnect();
  }, [canvas, color, themeId, paint]);
  return draw;
}
