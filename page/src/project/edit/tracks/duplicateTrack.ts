import type { TrackRecord } from "@corvane/project-ops";
import { getAppView } from "../../../appState/appView.ts";
import { requireAcceptedChange } from "../../core/mutations/mutationOutcome.ts";
import { submitProjectOps } from "../../core/mutations/submitProjectMutation.ts";
import { listTrackClipIds } from "../../read/selectors/projectMembership.ts";
import { isStillOpen, requireTrack } from "../openEntities.ts";
import { showTrackWithClip, whileProjectLoads } from "./trackFocus.ts";

/**
 * Copies a track with its clips and its automation, places the copy below it and selects that, unless the user has gone
 * to another track meanwhile.
 */
export async function duplicateTrack(sourceTrackId: string): Promise<TrackRecord> {
  const { version: expectedVersion } = requireTrack(sourceTrackId);
  const view = getAppView();
  const { projectId } = view;
  const newTrackId = crypto.randomUUID();
  const lanes = Array.from(view.entities.automationLanes.values()).filter(({ trackId }) => trackId === sourceTrackId);
  const duplicate = {
    type: "track.duplicate",
    sourceTrackId,
    newTrackId,
    clipIds: newIdsFor(listTrackClipIds(view, sourceTrackId)),
    ...(lanes.length > 0 && { automationLaneIds: newIdsFor(lanes.map(({ id }) => id)) }),
    expectedVersion,
  } as const;

  await whileProjectLoads(projectId, async () => {
    const history = { label: "arrangement" } as const;
    requireAcceptedChange(await submitProjectOps(projectId, [duplicate], {}, { history }));
  });
  const { entities, lists } = getAppView();
  const copy = entities.tracks.get(newTrackId);
  if (!copy) throw new Error(`Duplicated track not found: ${newTrackId}`);
  const isWaitedFor = isStillOpen(projectId) && getAppView().trackId === view.trackId;
  if (isWaitedFor) showTrackWithClip(newTrackId, lists.clipsByTrack.get(newTrackId)?.[0] ?? null);
  return copy;
}

const newIdsFor = (ids: readonly string[]): Record<string, string> =>
  Object.fromEntries(ids.map((id) => [id, crypto.randomUUID()]));
