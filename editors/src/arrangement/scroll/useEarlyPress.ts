import { type RefObject, useEffect } from "react";
import type { LaneLayers } from "./laneLayers.ts";

/**
 * What can be done to a clip is there once the view rests. Somebody may press sooner, and then hits the lane behind the
 * clip: the press, and the click or menu that comes of it, are handed on to what should have been there.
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

    let isEarly = false;
    function handOn(event: PointerEvent): boolean {
      const meant = document.elementFromPoint(event.clientX, event.clientY);
      if (!meant || meant === event.target || !lanes!.contains(meant)) return false;
      event.stopImmediatePropagation();
      if (!meant.dispatchEvent(new PointerEvent(event.type, event))) event.preventDefault();
      return true;
    }
    // What is handed on comes by here once more.
    listen("pointerdown", (event) => {
      if (event.isTrusted) isEarly = layers.settleNow() && handOn(event);
    });
    for (const name of ["click", "contextmenu"] as const) {
      listen(name, (event) => {
        if (event.isTrusted && isEarly) handOn(event);
      });
    }
    return () => listening.abort();
  }, [lanesRef, layers]);
}
