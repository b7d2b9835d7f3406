import { shellStore } from "@corvane/page/appState";
import { hasFocusRing } from "@corvane/page/keyboard";
import { type RefObject, useEffect } from "react";
import type { LaneLayers } from "./laneLayers.ts";

/** Only the key opens a menu without one. */
const NO_BUTTON = -1;

/**
 * The menu key means what lies at the cursor, as a click there does. The browser means what has the focus: a clip that was
 * clicked before another one was chosen, or nothing at all once that is gone.
 */
export function useMenuKey(lanesRef: RefObject<HTMLElement | null>, layers: LaneLayers): void {
  useEffect(() => {
    const listening = new AbortController();
    window.addEventListener(
      "contextmenu",
      (event) => {
        const lanes = lanesRef.current;
        const cursor = lanes?.querySelector(".lane-cursor")?.getBoundingClientRect();
        if (!cursor || !event.isTrusted || event.button !== NO_BUTTON || !isForClips(lanes!)) return;
        // The arrow key before it may have scrolled the view.
        layers.settleNow();
        const place = { clientX: cursor.left + 1, clientY: cursor.top + cursor.height / 2 };
        const below = document.elementFromPoint(place.clientX, place.clientY);
        if (!below || below === lanes || !lanes!.contains(below)) return;
        event.preventDefault();
        event.stopPropagation();
        below.dispatchEvent(new MouseEvent("contextmenu", { ...place, bubbles: true, cancelable: true }));
      },
      { capture: true, signal: listening.signal },
    );
    return () => listening.abort();
  }, [lanesRef, layers]);
}

/** Whether the keys are the clips', and nobody has gone to a control with Tab. */
function isForClips(lanes: HTMLElement): boolean {
  const { activeElement } = document;
  if (activeElement === lanes) return true;
  const { areTracksMeant, workspaceFocusTarget } = shellStore.getState();
  const isLeft = activeElement === document.body || (lanes.contains(activeElement) && !hasFocusRing(activeElement));
  return isLeft && !areTracksMeant && workspaceFocusTarget === "arrangement";
}
