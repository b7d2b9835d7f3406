import { selectionStore, shellStore } from "@corvane/page/appState";
import { hasFocusRing } from "@corvane/page/keyboard";
import { type RefObject, useEffect } from "react";
import { readChosenClipId } from "./chosenClip.ts";
import type { ClipMenuPayload } from "./clipContextMenu.ts";

/** Only the key opens a menu without one, and only a pointer's event can tell that. */
const NO_BUTTON = -1;

/**
 * The menu key means the chosen clip, or the place of the cursor, in the view or not. The browser means what has the focus: a
 * clip that was clicked before another one was chosen, or nothing at all once that is gone. So the lanes get the event, with
 * `isByMenuKey`, where the clips have the keys.
 */
export function useMenuKey(lanesRef: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const listening = new AbortController();
    window.addEventListener(
      "contextmenu",
      (event) => {
        const lanes = lanesRef.current;
        if (!lanes || !event.isTrusted || event.button !== NO_BUTTON || !isForClips(lanes)) return;
        if (!readChosenPlace()) return;
        event.preventDefault();
        event.stopPropagation();
        const { left, top, right, bottom } = lanes.getBoundingClientRect();
        const cursor = lanes.querySelector(".lane-cursor")?.getBoundingClientRect() ?? { left, top, height: 0 };
        const place = {
          clientX: Math.min(right, Math.max(left, cursor.left)),
          clientY: Math.min(bottom, Math.max(top, cursor.top + cursor.height / 2)),
        };
        const given = { ...place, button: NO_BUTTON, bubbles: true, cancelable: true };
        lanes.dispatchEvent(new PointerEvent("contextmenu", given));
      },
      { capture: true, signal: listening.signal },
    );
    return () => listening.abort();
  }, [lanesRef]);
}

export const isByMenuKey = ({
  target,
  currentTarget,
  button,
}: Pick<MouseEvent, "target" | "currentTarget" | "button">) => target === currentTarget && button === NO_BUTTON;

export function readChosenPlace(): ClipMenuPayload | undefined {
  const clipId = readChosenClipId();
  const { arrangementCursor } = selectionStore.getState();
  return clipId ? { ...arrangementCursor, clipId } : (arrangementCursor ?? undefined);
}

/** Whether the keys are the clips', and nobody has gone to a control with Tab. */
function isForClips(lanes: HTMLElement): boolean {
  const { activeElement } = document;
  if (activeElement === lanes) return true;
  const { areTracksMeant, workspaceFocusTarget } = shellStore.getState();
  const isLeft = activeElement === document.body || (lanes.contains(activeElement) && !hasFocusRing(activeElement));
  return isLeft && !areTracksMeant && workspaceFocusTarget === "arrangement";
}
