import type { ClipRecord } from "@corvane/project-ops";
import { getAppView } from "../../../appState/appView.ts";
import { readChosen } from "../../../appState/chosen.ts";
import { clipCreateOp, type NewClip } from "../../core/commands/clipCommands.ts";
import { FIRST_VERSION, previewClipPatchFromOps } from "../../core/commands/previewClipPatch.ts";
import type { HistoryGesture } from "../../core/history/historyGesture.ts";
import { requireAcceptedChange } from "../../core/mutations/mutationOutcome.ts";
import { submitProjectOps } from "../../core/mutations/submitProjectMutation.ts";
import { isStillOpen, requireOpenProjectId } from "../openEntities.ts";
import { tellOfCoveredClips } from "./cutFades.ts";
import { openClip, reopenInsteadOf } from "./openClip.ts";
import { placeClipOps } from "./overlappingSounds.ts";

export interface InsertOptions {
  /** Makes room for the clip; otherwise one that lies there is a reason to refuse. */
  readonly overwrite?: boolean;
  /** Undoes the clip together with what else belongs to the gesture. */
  readonly gesture?: HistoryGesture;
  /** A UUID. Whoever may have to ask again after a restart asks with the same one, and gets one clip. */
  readonly requestKey?: string;
  /** Leaves open what is open: a take may fill several clips, and the user edits one of them. */
  readonly inBackground?: boolean;
}

/** Places a clip and opens it at once. Fails when the store refuses it. */
export async function insertClip(
  clip: NewClip,
  { overwrite = false, gesture, requestKey, inBackground = false }: InsertOptions = {},
): Promise<ClipRecord> {
  const projectId = requireOpenProjectId();
  // A gesture that makes the first clip for its notes is an edit of that clip.
  const scope = gesture && { trackId: clip.trackId, clipId: clip.id };
  const history = { label: "arrangement", gesture, scope } as const;
  const ops = placeClipOps(clip, clipCreateOp(clip), { overwrite });
  const clips = { ...previewClipPatchFromOps(ops), [clip.id]: { ...clip, version: FIRST_VERSION } };
  const before = readChosen();
  const { clips: clipsBefore } = getAppView().entities;
  const submission = submitProjectOps(projectId, ops, { clips }, { requestKey, history });
  if (!inBackground) openClip(clip);
  try {
    requireAcceptedChange(await submission);
  } catch (error) {
    if (!inBackground && isStillOpen(projectId)) reopenInsteadOf(clip, before);
    throw error;
  }
  tellOfCoveredClips(ops, [clip.id], clipsBefore);
  return getAppView().entities.clips.get(clip.id) ?? { ...clip, version: FIRST_VERSION };
}
