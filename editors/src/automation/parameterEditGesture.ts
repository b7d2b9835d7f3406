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

/** By domain and track: several controls may be held at once, and are one step to undo. */
const pendingParameterGestures = new Map<string, HistoryGesture>();

export interface ParameterEditGesture extends EditGesture {
  /** Answers the generation with which the movement is previewed. */
  begin(): number;
}

/** Brackets a drag at a control: heard while it moves, written once at its end. With a label it can be undone. */
export function parameterEditGesture(
  target: ParameterTarget,
  label?: HistoryLabel,
  warnIfUnsaved?: ReturnType<typeof useUnsavedWarning>,
): ParameterEditGesture {
  const key = `${target.domain}:${target.trackId}`;
  function takePending() {
    const gesture = pendingParameterGestures.get(key);
    pendingParameterGestures.delete(key);
    return gesture;
  }
  return {
    begin() {
      if (label && !pendingParameterGestures.has(key)) pendingParameterGestures.set(key, beginHistoryGesture(label));
      return beginParameterOverlay(target);
    },
    commit() {
      const gesture = takePending();
      const overlay = getParameterOverlay(target);
      if (!overlay) return gesture?.seal(true);
      const release = gesture?.reserve();
      const written = commitParameterInteraction(target, overlay.generation, gesture).finally(release);
      warnIfUnsaved?.(Promise.all([written]));
      gesture?.seal();
    },
    cancel() {
      takePending()?.seal(true);
      const overlay = getParameterOverlay(target);
      if (overlay) cancelParameterOverlay(target, overlay.generation);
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
