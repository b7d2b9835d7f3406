import { beginHistoryGesture, type HistoryGesture, type HistoryLabel } from "@corvane/page/project/core";
import {
  beginParameterOverlay,
  cancelParameterOverlay,
  commitParameterInteraction,
  getParameterOverlay,
  type ParameterDomain,
  type ParameterTarget,
} from "@corvane/page/project/read";
import type { EditGesture } from "@corvane/page/ui";
import { useMemo } from "react";
import { useUnsavedWarning } from "./useUnsavedWarning.ts";
import { beginValueGesture } from "./valueGesture.ts";

export interface HeldGesture {
  readonly history: HistoryGesture;
  /** For what the drag has changed beside the value, should it be cancelled. */
  readonly putBack: (() => void)[];
}

/** By domain and track: several controls may be held at once, and are one step to undo. */
const heldGestures = new Map<string, HeldGesture>();

const keyOf = ({ domain, trackId }: ParameterTarget) => `${domain}:${trackId}`;

/** The drag that is going on, if there is one. */
export const heldParameterGesture = (target: ParameterTarget): HeldGesture | undefined =>
  heldGestures.get(keyOf(target));

/** Of what a value that is set without a drag changes beside itself, just before it is written. */
let leading: { readonly key: string; readonly history: HistoryGesture } | null = null;

/** For a change that is undone together with the value that is written at the same moment. */
export function leadParameterEdit(target: ParameterTarget): HistoryGesture {
  const history = beginValueGesture("automation");
  leading = { key: keyOf(target), history };
  queueMicrotask(() => {
    leading = null;
    history.seal();
  });
  return history;
}

/** For an edit of its own. While a control of the track is held, the edit joins that movement, and this one stays empty. */
export function beginParameterEdit(target: ParameterTarget, label: HistoryLabel): HistoryGesture {
  if (heldParameterGesture(target)) return beginHistoryGesture(label);
  return leading?.key === keyOf(target) ? leading.history : beginValueGesture(label);
}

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
      if (label && !heldGestures.has(key)) heldGestures.set(key, { history: beginValueGesture(label), putBack: [] });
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
