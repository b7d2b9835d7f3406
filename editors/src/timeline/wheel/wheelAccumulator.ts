// A trackpad sends more than a view can draw. What it sends is gathered, and taken once a frame.

import { normalizeWheelDelta } from "./wheelDelta.ts";

export interface WheelAmounts {
  /** In pixels. */
  readonly panX: number;
  readonly panY: number;
  readonly zoom: number;
  /** Where the pointer was at the latest zoom. */
  readonly clientX: number;
  readonly clientY: number;
}

export type WheelAccumulator = { -readonly [Key in keyof WheelAmounts]: WheelAmounts[Key] };

type WheelInput = Pick<
  WheelEvent,
  "deltaX" | "deltaY" | "deltaMode" | "ctrlKey" | "metaKey" | "shiftKey" | "clientX" | "clientY"
>;

export const createWheelAccumulator = (): WheelAccumulator => ({ panX: 0, panY: 0, zoom: 0, clientX: 0, clientY: 0 });

export function resetWheelAccumulator(accumulator: WheelAccumulator): void {
  accumulator.panX = 0;
  accumulator.panY = 0;
  accumulator.zoom = 0;
}

export function takeWheelAmounts(accumulator: WheelAccumulator): WheelAmounts {
  const taken = { ...accumulator };
  resetWheelAccumulator(accumulator);
  return taken;
}

/** Answers whether the event is taken. One that isn't scrolls the page, unless the view claims the vertical axis. */
export function accumulateWheelEvent(
  accumulator: WheelAccumulator,
  event: WheelInput,
  { claimVertical = false }: { readonly claimVertical?: boolean } = {},
): boolean {
  const dx = normalizeWheelDelta(event.deltaX, event.deltaMode);
  const dy = normalizeWheelDelta(event.deltaY, event.deltaMode);
  if (event.ctrlKey || event.metaKey) {
    accumulator.zoom += dy;
    accumulator.clientX = event.clientX;
    accumulator.clientY = event.clientY;
  } else if (event.shiftKey && Math.abs(dx) < 1 && Math.abs(dy) >= 1) {
    accumulator.panX += dy;
  } else if (claimVertical) {
    accumulator.panX += dx;
    accumulator.panY += dy;
  } else if (Math.abs(dx) >= 1 && Math.abs(dx) >= Math.abs(dy)) {
    accumulator.panX += dx;
  } else {
    return false;
  }
  return true;
}
