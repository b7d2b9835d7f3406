import { useEffect, useState, useSyncExternalStore } from "react";
import { startDrawnStep } from "./drawnStep.ts";

/** Seconds that a moving picture has run. It stands while inactive, and at 0 for those who want nothing to move. */
export function useDisplayClock(isActive: boolean): number {
  const isMotionReduced = useSyncExternalStore(watchReducedMotion, readReducedMotion);
  const [seconds, setSeconds] = useState(0);
  useEffect(() => {
    if (isMotionReduced) setSeconds(0);
    if (isMotionReduced || !isActive) return undefined;
    let last = performance.now();
    return startDrawnStep((now) => {
      const step = (now - last) / 1000;
      // The first frame's time may lie before the start.
      if (!(step > 0)) return;
      last = now;
      setSeconds((before) => before + step);
    });
  }, [isActive, isMotionReduced]);
  return isMotionReduced ? 0 : seconds;
}

const reducedMotion = globalThis.matchMedia?.("(prefers-reduced-motion: reduce)");
const readReducedMotion = () => reducedMotion?.matches ?? false;

function watchReducedMotion(onChange: () => void) {
  reducedMotion?.addEventListener("change", onChange);
  return () => reducedMotion?.removeEventListener("change", onChange);
}
