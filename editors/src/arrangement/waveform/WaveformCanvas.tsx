/*
 * Draws peaks on a canvas that has as many pixels as its parent covers on the screen. The layout
 * effect draws once from a measured box, before the browser paints, and then again at each report
 * of a ResizeObserver. When the peaks, the theme or the look change, the observer is dropped and
 * all this starts anew.
 */
import { useLayoutEffect, useRef } from "react";
import { useAppliedThemeId } from "../../timeline/colors/useThemeColors.ts";
import { drawWaveform } from "./drawWaveform.ts";
import type { Peaks } from "./peaks.ts";

/**
 * Limits each side by itself: a parent of 5000 by 300 device pixels gets a canvas of 4096 by 300.
 */
const MAX_CANVAS_SIDE = 4096;

interface WaveformCanvasProps {
  readonly peaks: Peaks;
  /** For as long as the parent has no size. */
  readonly fallbackWidth: number;
  readonly fallbackHeight: number;
  /** Any colour of a style sheet. */
  readonly color: string;
  readonly className?: string;
  readonly showCenterLine?: boolean;
  readonly isFlush?: boolean;
}

type Size = readonly [width: number, height: number];

/** Covers its parent with the outline of a sound, one column for each pixel of the screen. */
export function WaveformCanvas(props: WaveformCanvasProps) {
  const { peaks, fallbackWidth, fallbackHeight, color, className = "", showCenterLine = true, isFlush = false } = props;
  const canvas = useRef<HTMLCanvasElement>(null);
  // The colour may be a style variable, and so another one in each theme.
  const themeId = useAppliedThemeId();

  useLayoutEffect(() => {
    const element = canvas.current;
    const parent = element?.parentElement;
    const context = element?.getContext("2d");
    if (!element || !parent || !context) return undefined;
    const fallback: Size = [fallbackWidth, fallbackHeight];
    const draw = (size: Size) => {
      const [width, height] = size.map((side) => Math.min(MAX_CANVAS_SIDE, Math.max(1, Math.round(side)))) as [
        number,
        number,
      ];
      // Setting a canvas's width or height clears it and resets its context, even to the same
      // value, so it is done only for a real change.
      if (element.width !== width) element.width = width;
      if (element.height !== height) element.height = height;
      // A canvas that kept its size also kept its context's state, so this is set for each
      // drawing.
      context.resetTransform();
      context.imageSmoothingEnabled = false;
      // A canvas can't resolve style variables. The colour is therefore set as the element's style
      // and read back here as computed.
      drawWaveform(context, peaks, {
        color: getComputedStyle(element).color || "rgb(0, 0, 0)",
        width,
        height,
        showCenterLine,
        isFlush,
      });
    };
    draw(measure(parent, fallback));
    return observePixelSize(parent, fallback, draw);
  }, [peaks, fallbackWidth, fallbackHeight, color, showCenterLine, isFlush, themeId]);

  return <canvas ref={canvas} className={`waveform-canvas ${className}`} style={{ color }} aria-hidden />;
}

/** In device pixels. */
function measure(parent: Element, [fallbackWidth, fallbackHeight]: Size): Size {
  const box = parent.getBoundingClientRect();
  const ratio = globalThis.devicePixelRatio || 1;
  // A box of 1 pixel or less counts as not laid out. With a box of 0, a clientWidth of 0, a
  // fallback of 200 and a ratio of 2, the side is 400.
  const side = (measured: number, client: number, fallback: number) =>
    (measured > 1 ? measured : client || fallback) * ratio;
  return [side(box.width, parent.clientWidth, fallbackWidth), side(box.height, parent.clientHeight, fallbackHeight)];
}

function observePixelSize(parent: Element, fallback: Size, onSize: (size: Size) => void): (() => void) | undefined {
  // The first drawing then stays until the effect runs again.
  if (typeof ResizeObserver === "undefined") return undefined;
  const observer = new ResizeObserver((observations) => {
    const observed = observations.at(-1);
    if (!observed) return;
    const size = pixelSizeOf(observed, fallback);
    // Only when both sides are that small is the parent measured again, with its fallbacks. A
    // single thin side is taken as it is.
    onSize(size.every((side) => Math.round(side) <= 1) ? measure(parent, fallback) : size);
  });
  try {
    // Browsers that don't know this box throw. The plain call then reports contentRect, which
    // pixelSizeOf multiplies by the ratio.
    observer.observe(parent, { box: "device-pixel-content-box" });
  } catch {
    observer.observe(parent);
  }
  return () => observer.disconnect();
}

function pixelSizeOf({ devicePixelContentBoxSize, contentRect }: ResizeObserverEntry, fallback: Size): Size {
  const exact = devicePixelContentBoxSize?.[0];
  // These are device pixels already, so the ratio must not be applied to them. Taking inlineSize
  // as the width holds for horizontal writing.
  if (exact && exact.inlineSize > 0 && exact.blockSize > 0) return [exact.inlineSize, exact.blockSize];
  const ratio = globalThis.devicePixelRatio || 1;
  return [(contentRect.width || fallback[0]) * ratio, (contentRect.height || fallback[1]) * ratio];
}
