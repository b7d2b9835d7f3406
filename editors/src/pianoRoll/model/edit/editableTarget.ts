import { selectionStore } from "@corvane/page/appState";
import type { HistoryGesture } from "@corvane/page/project/core";
import { ensureEditableClip } from "@corvane/page/project/edit";
import { type EditorSessionTarget, projectionStore } from "@corvane/page/project/read";

export const captureEditorTarget = (): EditorSessionTarget | null =>
  projectionStore.getState().captureEditorSessionTarget();

/** Whether these notes are edited still. A track's first ones make the clip in which the next ones are. */
export function isStillEdited(target: EditorSessionTarget | null): boolean {
  const present = captureEditorTarget();
  if (target?.kind === "clip") return present?.kind === "clip" && present.clipId === target.clipId;
  return present?.trackId === target?.trackId;
}

/** The clip that new notes of the selected track go to. Null when another project or clip has been opened meanwhile. */
export async function captureEditableClip(
  gesture?: HistoryGesture,
  trackId = selectionStore.getState().trackId,
): Promise<EditorSessionTarget | null> {
  if (!trackId) return null;
  // Who has chosen another track meanwhile stays there.
  const inBackground = trackId !== selectionStore.getState().trackId;
  const clip = await ensureEditableClip(trackId, { reason: "manual", gesture, inBackground });
  const target = projectionStore
    .getState()
    .captureEditorSessionTarget({ kind: "clip", trackId: clip.trackId, clipId: clip.id });
  return target?.kind === "clip" && target.clipId === clip.id ? target : null;
}
