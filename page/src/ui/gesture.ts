import { type PointerEvent as ReactPointerEvent, useEffect, useRef } from "react";
import { detectKeyboardPlatform, pushEscapeHandler } from "../keyboard/index.ts";

/** Where the pointer is and which keys are held with it. A test passes a plain record. */
export type GesturePoint = Pick<PointerEvent, "clientX" | "clientY" | "shiftKey" | "altKey" | "ctrlKey" | "metaKey">;

/** The press that a gesture begins with: `button` 0 is the primary one, `target` the element under the pointer. */
export type GesturePress = GesturePoint & Pick<PointerEvent, "button" | "pointerType" | "target">;

/**
 * A drag that has begun. While it runs it shows its result and writes nothing; `end` makes one change of it, and
 * `cancel` puts back what was there. One of the two is called, once, and nothing after it.
 */
export interface Gesture {
  move(point: GesturePoint): void;
  end(point: GesturePoint): void;
  cancel(): void;
}

/** Picks what a press becomes and begins it. Nothing means that the press belongs to somebody else. */
export type BeginGesture = (press: GesturePress) => Gesture | undefined;

/** A hand trembles: below this distance a press is a click for the elements inside the container. */
export const DRAG_DISTANCE_PX = 3;

/**
 * Gives the `onPointerDown` of a container. One handler serves all that lies in it, however many things that are:
 *
 *     const onPointerDown = useGesture((press) => (isNote(press.target) ? moveNotes(press) : selectNotes(press)));
 *     return <canvas onPointerDown={onPointerDown} />;
 */
export function useGesture(begin: BeginGesture): (event: ReactPointerEvent) => void {
  const cancel = useRef<() => void>(undefined);
  useEffect(() => () => cancel.current?.(), []);
  return (event) => {
    const { currentTarget: container, target } = event;
    // The events of a menu that was opened from here arrive here too, although it lies elsewhere on the page.
    if (!event.isPrimary || !container.contains(target as Node)) return;
    cancel.current?.();
    cancel.current = runGesture(container, event.nativeEvent, begin);
  };
}

/** Begins a gesture from a press and sees it through. Answers how to cancel it from outside. */
export function runGesture(
  container: Element,
  press: PointerEvent,
  begin: BeginGesture,
  dragDistancePx = DRAG_DISTANCE_PX,
): (() => void) | undefined {
  const gesture = begin(asMeant(press));
  if (!gesture) return undefined;
  const { pointerId, button, clientX, clientY } = press;
  let isDrag = false;
  const listening = new AbortController();

  function stop() {
    if (listening.signal.aborted) return false;
    listening.abort();
    removeEscapeHandler();
    if (container.hasPointerCapture(pointerId)) container.releasePointerCapture(pointerId);
    return true;
  }
  function cancel() {
    if (stop()) gesture!.cancel();
  }
  function cancelWhileHeld() {
    if (isDrag && !listening.signal.aborted) swallowClickOfRelease();
    cancel();
  }
  function end(event: PointerEvent) {
    if (!stop()) return;
    if (isDrag) swallowClick();
    gesture!.end(event);
  }
  function move(event: PointerEvent) {
    // Another button that is still down keeps the release from being told as one.
    if (!isHeld(event.buttons, button)) return event.button === button ? end(event) : cancel();
    if (!isDrag && Math.hypot(event.clientX - clientX, event.clientY - clientY) >= dragDistancePx) {
      isDrag = true;
      container.setPointerCapture(pointerId);
    }
    gesture!.move(event);
  }

  const removeEscapeHandler = pushEscapeHandler(cancelWhileHeld);
  const listen = (type: string, listener: (event: PointerEvent) => void) =>
    window.addEventListener(
      type,
      (event) => {
        if (!(event instanceof PointerEvent) || event.pointerId === pointerId) listener(event as PointerEvent);
      },
      { capture: true, signal: listening.signal },
    );
  listen("pointermove", move);
  listen("pointerup", end);
  listen("pointercancel", cancel);
  // A finger is held by what it touched. Taking it over from there, as a drag does, is told as a loss, too.
  listen("lostpointercapture", ({ target }) => (target === container || target !== press.target) && cancel());
  // Otherwise a drag over text selects it.
  listen("selectstart", (event) => event.preventDefault());
  listen("dragstart", (event) => event.preventDefault());
  return cancelWhileHeld;
}

/** Who holds Ctrl on a Mac means the other button, as for the menu. The browser reports the primary one. */
function asMeant(press: PointerEvent): GesturePress {
  if (press.button !== 0 || !press.ctrlKey || detectKeyboardPlatform() !== "mac") return press;
  const { clientX, clientY, shiftKey, altKey, ctrlKey, metaKey, pointerType, target } = press;
  return { clientX, clientY, shiftKey, altKey, ctrlKey, metaKey, pointerType, target, button: 2 };
}

/** `buttons` counts in another order than `button`: primary, secondary, middle. */
const isHeld = (buttons: number, button: number) => (buttons & ([1, 4, 2][button] ?? 1 << button)) !== 0;

function swallowClickOfRelease() {
  const waiting = new AbortController();
  const options = { capture: true, once: true, signal: waiting.signal };
  window.addEventListener("pointerup", swallowClick, options);
  window.addEventListener("pointerdown", () => waiting.abort(), options);
}

/** The browser reports a click after every release. After a drag nobody means it. */
function swallowClick() {
  const waiting = new AbortController();
  const options = { capture: true, once: true, signal: waiting.signal };
  const stop = (event: Event) => {
    event.stopPropagation();
    event.preventDefault();
  };
  window.addEventListener("click", stop, options);
  // A release outside the window brings no click. The next press may come before any timer, and its click is meant.
  window.addEventListener("pointerdown", () => waiting.abort(), options);
  setTimeout(() => waiting.abort());
}
