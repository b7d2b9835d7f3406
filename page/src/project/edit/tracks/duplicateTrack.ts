import type { TrackRecord } from "@corvane/project-ops";
import { getAppView } from "../../../appState/appView.ts";
import { requireAcceptedChange } from "../../core/mutations/mutationOutcome.ts";
import { submitProjectOps } from "../../core/mutations/submitProjectMutation.ts";
import { listTrackClipIds } from "../../read/selectors/projectMembership.ts";
import { isStillOpen, requireTrack } from "../openEntities.ts";
import { noteUserPlace } from "../userPlace.ts";
import { rememberFocusBefore, showTrackWithClip, whileProjectLoads } from "./trackFocus.ts";

/** For each track that is being copied, the latest copy. */
const latestCopies = new Map<string, Promise<TrackRecord>>();

/**
 * Copies a track with its clips and its automation, places the copy below it and selects that, unless the user has gone
 * elsewhere meanwhile. When it is asked for again before that, the next copy comes below this one.
 */
export function duplicateTrack(sourceTrackId: string): Promise<TrackRecord> {
  const { projectId } = getAppView();
  const copyBelow = (above?: TrackRecord) => {
    // If that is a copy of this one, it has the same tracks.
    if (!isStillOpen(projectId)) throw new Error("Another project was opened before the track was copied");
    return copyTrack(sourceTrackId, above);
  };
  const earlier = latestCopies.get(sourceTrackId);
  const copy = earlier ? earlier.then(copyBelow, () => copyBelow()) : copyTrack(sourceTrackId);
  latestCopies.set(sourceTrackId, copy);
  const forget = () => {
    if (latestCopies.get(sourceTrackId) === copy) latestCopies.delete(sourceTrackId);
  };
  copy.then(forget, forget);
  return copy;
}

async function copyTrack(sourceTrackId: string, above?: TrackRecord): Promise<TrackRecord> {
  const isStillThere = noteUserPlace();
  const source = requireTrack(sourceTrackId);
  const view = getAppView();
  const { projectId } = view;
  const isAwaited = !above || view.trackId === above.id;
  const newTrackId = crypto.randomUUID();
  const lanes = Array.from(view.entities.automationLanes.values()).filter(({ trackId }) => trackId === sourceTrackId);
  const duplicate = {
    type: "track.duplicate",
    sourceTrackId,
    newTrackId,
    clipIds: newIdsFor(listTrackClipIds(view, sourceTrackId)),
    ...(lanes.length > 0 && { automationLaneIds: newIdsFor(lanes.map(({ id }) => id)) }),
    ...(above && { orderIndex: above.orderIndex + 1 }),
    expectedVersion: source.version,
  } as const;

  await whileProjectLoads(projectId, async () => {
    const history = { label: "arrangement" } as const;
    requireAcceptedChange(await submitProjectOps(projectId, [duplicate], {}, { history }));
  });
  const { entities, lists } = getAppView();
  // It is there, though the user has gone to another project.
  const copy = isStillOpen(projectId) ? entities.tracks.get(newTrackId) : { ...source, id: newTrackId };
  if (!copy) throw new Error(`Duplicated track not found: ${newTrackId}`);
  if (isAwaited && isStillThere()) {
    rememberFocusBefore(newTrackId, view);
    showTrackWithClip(newTrackId, lists.clipsByTrack.get(newTrackId)?.[0] ?? null);
  }
  return copy;
}

const newIdsFor = (ids: readonly string[]): Record<string, string> =>
  Object.fromEntries(ids.map((id) => [id, crypto.randomUUID()]));
