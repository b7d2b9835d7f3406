import { DRAG_DISTANCE_PX } from "@corvane/page/ui";
import { type RefObject, useEffect } from "react";
import type { LaneLayers } from "./laneLayers.ts";

/**
 * Clips get their clickable elements only once the view rests. A press before that hits the lane behind the clip, so it
 * is sent again to the element that belongs there. The click or context menu that follows goes to the pressed element
 * too, also when the view has scrolled on below the pointer.
 */
export function useEarlyPress(lanesRef: RefObject<HTMLElement | null>, layers: LaneLayers): void {
  useEffect(() => {
    const lanes = lanesRef.current;
    if (!lanes) return undefined;
    const listening = new AbortController();
    const listen = <Name extends "pointerdown" | "click" | "contextmenu">(
      name: Name,
      listener: (event: HTMLElementEventMap[Name]) => void,
    ) => lanes.addEventListener(name, listener, { capture: true, signal: listening.signal });

    let press: { readonly meant: Element; readonly clientX: number; readonly clientY: number } | null = null;
    function handOn(event: PointerEvent, meant: Element) {
      if (meant === event.target || !lanes!.contains(meant)) return;
      event.stopImmediatePropagation();
      if (!meant.dispatchEvent(new PointerEvent(event.type, event))) event.preventDefault();
    }
    // The event that is sent again passes this listener too, and is told by `isTrusted`.
    listen("pointerdown", (event) => {
      if (!event.isTrusted) return;
      const { clientX, clientY } = event;
      const found = layers.settleNow() ? document.elementFromPoint(clientX, clientY) : null;
      const meant = found ?? (event.target as Element);
      press = { meant, clientX, clientY };
      handOn(event, meant);
    });
    for (const name of ["click", "contextmenu"] as const) {
      listen(name, (event) => {
        if (!event.isTrusted || !press) return;
        const { meant, clientX, clientY } = press;
        press = null;
        // A click by the keyboard lies elsewhere, and has nothing to do with the press.
        if (Math.hypot(event.clientX - clientX, event.clientY - clientY) < DRAG_DISTANCE_PX) handOn(event, meant);
      });
    }
    return () => listening.abort();
  }, [lanesRef, layers]);
}
