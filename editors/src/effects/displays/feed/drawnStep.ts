import { pageLogger } from "@corvane/page/log";
import { type FrameStep, startFrameStep } from "@corvane/page/ui";
import { flushSync } from "react-dom";

const steps = new Set<{ readonly run: FrameStep }>();
let stopFrames: (() => void) | undefined;

/**
 * Like `startFrameStep`, for steps that change what React draws. All displays are drawn at once and within the frame:
 * left to React, some frames would get no picture and others two.
 */
export function startDrawnStep(run: FrameStep): () => void {
  const step = { run };
  steps.add(step);
  stopFrames ??= startFrameStep((now) => flushSync(() => runAll(now)));
  return () => {
    steps.delete(step);
    if (steps.size > 0) return;
    stopFrames?.();
    stopFrames = undefined;
  };
}

function runAll(now: number) {
  for (const step of steps) {
    try {
      step.run(now);
    } catch (error) {
      steps.delete(step);
      pageLogger.error("An effect's display failed and was stopped", error);
    }
  }
}
