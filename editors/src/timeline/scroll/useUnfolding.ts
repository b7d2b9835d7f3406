/*
 * Decides whether a control is unfolded and whether the pointer is near it. Handlers for the
 * element unfold it at once on pointer or focus, and fold it 120 ms after either has left, unless
 * the other is still there by then. A held press puts folding off until its release. Nearness is
 * followed apart from this, by a listener on the window.
 */
import { type FocusEvent, type PointerEvent, type RefObject, useEffect, useRef, useState } from "react";

const FOLD_DELAY_MS = 120;
/** How near the pointer comes, in pixels from the middle, before there is anything to see. */
const NEAR_PX = 112;

/** Open while the pointer is there, the keyboard's focus is, or a press that began there is still held. */
export function useUnfolding() {
  const ref = useRef<HTMLDivElement>(null);
  const [isOpen, setOpen] = useState(false);
  // Made once: the timer and the flags live in this closure and must outlast each render.
  const [actions] = useState(() => createUnfolding(ref, setOpen));
  useEffect(() => actions.forgetFold, [actions]);
  return { ref, isOpen, isNear: useNearPointer(ref), handlers: actions.handlers };
}

function createUnfolding(ref: RefObject<HTMLElement | null>, setOpen: (isOpen: boolean) => void) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let [isOver, isHeld] = [false, false];
  /** A press leaves its focus behind, which nobody sees. */
  const hasFocus = () => ref.current?.querySelector(":focus-visible") != null;
  const forgetFold = () => clearTimeout(timer);
  const fold = () => {
    if (!isOver && !hasFocus()) setOpen(false);
  };
  const unfold = () => {
    forgetFold();
    setOpen(true);
  };
  const foldSoon = () => {
    forgetFold();
    // No timer during a press; release() folds instead, without the delay.
    if (!isHeld) timer = setTimeout(fold, FOLD_DELAY_MS);
  };
  const release = () => {
    isHeld = false;
    window.removeEventListener("pointerup", release, true);
    window.removeEventListener("pointercancel", release, true);
    fold();
  };
  return {
    forgetFold,
    handlers: {
      onPointerEnter() {
        isOver = true;
        unfold();
      },
      onPointerLeave() {
        isOver = false;
        foldSoon();
      },
      onPointerDown(event: PointerEvent) {
        event.stopPropagation();
        isHeld = true;
        // On the window and in the capture phase, so that a release outside the element counts,
        // even where a handler further down stops it.
        window.addEventListener("pointerup", release, true);
        window.addEventListener("pointercancel", release, true);
      },
      onFocus: unfold,
      onBlur({ relatedTarget, currentTarget }: FocusEvent) {
        // Focus that moves between the element's own children doesn't fold it.
        if (!currentTarget.contains(relatedTarget)) foldSoon();
      },
    },
  };
}

function useNearPointer(ref: RefObject<HTMLElement | null>): boolean {
  const [isNear, setNear] = useState(false);
  useEffect(() => {
    const onMove = ({ clientX, clientY }: globalThis.PointerEvent) => {
      const box = ref.current?.getBoundingClientRect();
      if (!box) return;
      const distance = Math.hypot(clientX - box.left - box.width / 2, clientY - box.top - box.height / 2);
      setNear(distance <= NEAR_PX);
    };
    // Outside the page no more moves come, so the last distance would stand.
    const onLeave = () => setNear(false);
    window.addEventListener("pointermove", onMove);
    document.documentElement.addEventListener("pointerleave", onLeave);
    return () => {
      window.removeEventListener("pointermove", onMove);
      document.documentElement.removeEventListener("pointerleave", onLeave);
    };
  }, [ref]);
  return isNear;
}
