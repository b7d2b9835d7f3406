import { type CSSProperties, useLayoutEffect, useRef } from "react";
import { createSharpCanvas } from "./sharpCanvas.ts";

export type DrawLayer = (context: CanvasRenderingContext2D) => void;

interface CanvasLayerProps {
  readonly width: number;
  readonly height: number;
  /** Another function is another picture: keep it with `useCallback` for as long as nothing in it changes. */
  readonly draw: DrawLayer;
  readonly style?: CSSProperties;
}

/** One of several canvases that lie over each other, each of which is drawn only for what it shows itself. */
export function CanvasLayer({ width, height, draw, style }: CanvasLayerProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const sharp = useRef<ReturnType<typeof createSharpCanvas>>(null);
  useLayoutEffect(() => {
    let isLast = true;
    // Still before the browser paints, but after whatever else this edit renders: only the last picture is drawn.
    queueMicrotask(() => {
      if (!isLast || !canvas.current) return;
      sharp.current ??= createSharpCanvas(canvas.current);
      sharp.current(width, height, draw);
    });
    return () => {
      isLast = false;
    };
  }, [width, height, draw]);
  return <canvas ref={canvas} style={{ position: "absolute", inset: 0, ...style }} aria-hidden />;
}
