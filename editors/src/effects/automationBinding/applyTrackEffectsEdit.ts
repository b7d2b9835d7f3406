import { beginHistoryGesture } from "@corvane/page/project/core";
import { applyParameterEdit, type ParameterCommitResult } from "@corvane/page/project/read";
import type { TrackEffectsUpdate } from "@corvane/sound-catalog";

/** Changes the track's effects as one step to undo. */
export function applyTrackEffectsEdit(trackId: string, effects: TrackEffectsUpdate): Promise<ParameterCommitResult> {
  const gesture = beginHistoryGesture("mixer");
  const release = gesture.reserve();
  const edit = applyParameterEdit({ domain: "effect", trackId }, effects, gesture).finally(release);
  gesture.seal();
  return edit;
}
