import { getAppView } from "@corvane/page/appState";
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

/** The clip that new notes go to: the one that is edited, or else the track's only one. A track without any gets one. */
export async function captureEditableClip(
  gesture?: HistoryGesture,
  edited = captureEditorTarget(),
): Promise<EditorSessionTarget | null> {
  if (!edited) return null;
  const preferredClipId = edited.kind === "clip" ? edited.clipId : null;
  if (preferredClipId !== null && !getAppView().entities.clips.has(preferredClipId)) return null;
  // Who has gone to another track or clip meanwhile stays there.
  const inBackground = !isStillEdited(edited);
  const clip = await ensureEditableClip(edited.trackId, { reason: "manual", gesture, preferredClipId, inBackground });
  const target = projectionStore
    .getState()
    .captureEditorSessionTarget({ kind: "clip", trackId: clip.trackId, clipId: clip.id });
  return target?.kind === "clip" && target.clipId === clip.id ? target : null;
}
