import type { ClipRecord } from "@corvane/project-ops";
import { getAppView } from "../../../appState/appView.ts";
import type { HistoryGesture } from "../../core/history/historyGesture.ts";
import { listTrackClipIds } from "../../read/selectors/projectMembership.ts";
import { requireClip, requireTrack } from "../openEntities.ts";
import { createMidiClip } from "./createMidiClip.ts";
import { activateClip } from "./openClip.ts";

interface EditableClipRequest {
  /** A clip that is made for generated notes is named after its track. */
  readonly reason: "generation" | "manual";
  readonly preferredClipId?: string | null;
  readonly initialStartBeat?: number;
  /** Undoes a clip that is made together with its notes. */
  readonly gesture?: HistoryGesture;
  /** Leaves open what is open. */
  readonly inBackground?: boolean;
}

/** Opens the clip that notes for the track go to; an empty track gets one. */
export async function ensureEditableClip(
  trackId: string,
  { reason, preferredClipId, initialStartBeat, gesture, inBackground }: EditableClipRequest,
): Promise<ClipRecord> {
  const track = requireTrack(trackId);
  const view = getAppView();
  const { clips } = view.entities;
  const active = clips.get(view.activeClipId ?? "");
  const chosen = clips.get(preferredClipId ?? "") ?? (active?.trackId === trackId ? active : undefined);
  const [onlyClipId, ...others] = listTrackClipIds(view, trackId);
  if (!chosen && others.length > 0) throw new Error("Select a clip before editing this track.");

  const clipId = chosen?.id ?? onlyClipId;
  if (clipId !== undefined) {
    const clip = requireClip(clipId);
    if (!inBackground) activateClip(clipId);
    return clip;
  }
  const fields = { startBeat: initialStartBeat, ...(reason === "generation" && { name: `${track.name} Clip` }) };
  return createMidiClip(trackId, fields, { gesture, inBackground });
}
