/*
 * Sends one change of a track's effects through a parameter gesture made just for it.
 */
import { applyParameterEdit, type ParameterCommitResult } from "@corvane/page/project/read";
import type { TrackEffectsUpdate } from "@corvane/sound-catalog";
import { beginParameterEdit } from "../../automation/index.ts";

/** Changes the track's effects as one step to undo. */
export function applyTrackEffectsEdit(trackId: string, effects: TrackEffectsUpdate): Promise<ParameterCommitResult> {
  const target = { domain: "effect", trackId } as const;
  const gesture = beginParameterEdit(target, "mixer");
  // Reserved before the gesture is sealed, and released once the edit settles, even if it fails.
  const release = gesture.reserve();
  const edit = applyParameterEdit(target, effects, gesture).finally(release);
  gesture.seal();
  return edit;
}
