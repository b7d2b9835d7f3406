import {
  beginHistoryGesture,
  type HistoryGesture,
  type HistoryLabel,
  isNewestGesture,
} from "@corvane/page/project/core";
import {
  beginParameterOverlay,
  cancelParameterOverlay,
  commitParameterInteraction,
  getParameterOverlay,
  type ParameterDomain,
  type ParameterTarget,
} from "@corvane/page/project/read";
import { currentWheelSwipe, type EditGesture, type WheelSwipe } from "@corvane/page/ui";
import { useMemo } from "react";
import { useUnsavedWarning } from "./useUnsavedWarning.ts";

export interface HeldGesture {
  readonly history: HistoryGesture;
  /** For what the drag has changed beside the value, should it be cancelled. */
  readonly putBack: (() => void)[];
}

/** By domain and track: several controls may be held at once, and are one step to undo. */
const heldGestures = new Map<string, HeldGesture>();

/** What the wheel has changed last. */
let latestSwipe: { readonly swipe: WheelSwipe; readonly history: HistoryGesture } | null = null;

const keyOf = ({ domain, trackId }: ParameterTarget) => `${domain}:${trackId}`;

/** The drag that is going on, if there is one. */
export const heldParameterGesture = (target: ParameterTarget): HeldGesture | undefined =>
  heldGestures.get(keyOf(target));

interface ParameterEditGesture extends EditGesture {
  /** Answers the generation with which the movement is previewed. */
  begin(): number;
}

/** Brackets a drag at a control: heard while it moves, written once at its end. With a label it can be undone. */
export function parameterEditGesture(
  target: ParameterTarget,
  label?: HistoryLabel,
  warnIfUnsaved?: ReturnType<typeof useUnsavedWarning>,
): ParameterEditGesture {
  const key = keyOf(target);
  function letGo() {
    const held = heldGestures.get(key);
    heldGestures.delete(key);
    return held;
  }
  return {
    begin() {
      if (label && !heldGestures.has(key)) heldGestures.set(key, { history: beginOrContinue(label), putBack: [] });
      return beginParameterOverlay(target);
    },
    commit() {
      const gesture = letGo()?.history;
      const overlay = getParameterOverlay(target);
      if (!overlay) return gesture?.seal(true);
      const release = gesture?.reserve();
      const written = commitParameterInteraction(target, overlay.generation, gesture).finally(release);
      warnIfUnsaved?.(Promise.all([written]));
      gesture?.seal();
    },
    cancel() {
      const held = letGo();
      held?.history.seal(true);
      const overlay = getParameterOverlay(target);
      if (overlay) cancelParameterOverlay(target, overlay.generation);
      for (const putBack of held?.putBack ?? []) putBack();
    },
  };
}

/** Each turn of the wheel is an edit of its own; those of one swipe are undone as one. */
function beginOrContinue(label: HistoryLabel): HistoryGesture {
  const swipe = currentWheelSwipe();
  if (swipe && latestSwipe?.swipe === swipe && isNewestGesture(latestSwipe.history)) return latestSwipe.history;
  const history = beginHistoryGesture(label);
  latestSwipe = swipe && { swipe, history };
  return history;
}

export function useParameterEditGesture(
  domain: ParameterDomain,
  trackId: string,
  label?: HistoryLabel,
): ParameterEditGesture {
  const warnIfUnsaved = useUnsavedWarning();
  return useMemo(
    () => parameterEditGesture({ domain, trackId }, label, warnIfUnsaved),
    [domain, trackId, label, warnIfUnsaved],
  );
}
