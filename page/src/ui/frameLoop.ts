import { useEffect, useRef } from "react";
import { pageLogger } from "../log/pageLogger.ts";

/** Moves something to where it belongs at this time, in milliseconds of `performance.now()`. */
export type FrameStep = (now: number) => void;

const steps = new Set<{ readonly run: FrameStep }>();
let request = 0;

/** Runs the step before every paint until the answered function is called. All steps share one loop, and without any it stands still. */
export function startFrameStep(run: FrameStep): () => void {
  const step = { run };
  steps.add(step);
  request ||= requestAnimationFrame(runFrame);
  return () => {
    steps.delete(step);
    if (steps.size > 0) return;
    cancelAnimationFrame(request);
    request = 0;
  };
}

/** Runs the newest `run` before every paint while something moves. It writes to elements; it doesn't render. */
export function useFrameStep(isMoving: boolean, run: FrameStep): void {
  const latest = useRef(run);
  useEffect(() => {
    latest.current = run;
  });
  useEffect(() => (isMoving ? startFrameStep((now) => latest.current(now)) : undefined), [isMoving]);
}

function runFrame(now: number) {
  request = requestAnimationFrame(runFrame);
  for (const step of steps) {
    try {
      step.run(now);
    } catch (error) {
      // One broken display must neither stop the playhead nor fail again sixty times a second.
      steps.delete(step);
      pageLogger.error("A moving display failed and was stopped", error);
    }
  }
  if (steps.size > 0) return;
  cancelAnimationFrame(request);
  request = 0;
}
