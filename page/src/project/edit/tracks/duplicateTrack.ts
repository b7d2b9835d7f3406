import type { OperationOf, TrackRecord } from "@corvane/project-ops";
import { type AppView, batchAppViewUpdates, getAppView } from "../../../appState/appView.ts";
import { restoreTrackSelection } from "../../../appState/selectionRepair.ts";
import { noteChosenAfter } from "../../core/history/undoHistory.ts";
import { requireAcceptedChange } from "../../core/mutations/mutationOutcome.ts";
import { submitProjectOps } from "../../core/mutations/submitProjectMutation.ts";
import { listTrackClipIds } from "../../read/selectors/projectMembership.ts";
import { isStillOpen, requireTrack } from "../openEntities.ts";
import { noteUserPlace } from "../userPlace.ts";
import { showTrackWithClip, whileProjectLoads } from "./trackFocus.ts";

/** For the tracks that are being copied together, the latest copies. */
const latestCopies = new Map<string, Promise<readonly TrackRecord[]>>();

export const duplicateTrack = async (sourceTrackId: string): Promise<TrackRecord> =>
  (await duplicateTracks([sourceTrackId]))[0]!;

/**
 * Copies tracks with their clips and their automation, places each copy below its track and selects the copies, unless the
 * user has gone elsewhere meanwhile. When it is asked for again before that, the next copies come below these ones.
 */
export function duplicateTracks(sourceTrackIds: readonly string[]): Promise<readonly TrackRecord[]> {
  const { projectId } = getAppView();
  const copyBelow = (above?: readonly TrackRecord[]) => {
    // If that is a copy of this one, it has the same tracks.
    if (!isStillOpen(projectId)) throw new Error("Another project was opened before the track was copied");
    return copyTracks(sourceTrackIds, above);
  };
  const key = sourceTrackIds.join();
  const earlier = latestCopies.get(key);
  const copies = earlier ? earlier.then(copyBelow, () => copyBelow()) : copyTracks(sourceTrackIds);
  latestCopies.set(key, copies);
  const forget = () => {
    if (latestCopies.get(key) === copies) latestCopies.delete(key);
  };
  copies.then(forget, forget);
  return copies;
}

async function copyTracks(
  sourceTrackIds: readonly string[],
  above?: readonly TrackRecord[],
): Promise<readonly TrackRecord[]> {
  const isStillThere = noteUserPlace();
  const sources = sourceTrackIds.map(requireTrack);
  const view = getAppView();
  const { projectId } = view;
  const isAwaited = !above || above.some(({ id }) => id === view.trackId);
  const duplicates = sources.map((source, index) => duplicationOf(source, view, above?.[index]));
  // From the last one up: each copy moves only those down that have been copied already.
  const copying = duplicates.toSorted((one, other) => placeOf(other, sources) - placeOf(one, sources));
  const ops = [...copying, ...duplicates.flatMap((duplicate) => crossfadesOf(duplicate, view))];

  const { requestKey } = await whileProjectLoads(projectId, async () => {
    const history = { label: "arrangement" } as const;
    const outcome = await submitProjectOps(projectId, ops, {}, { history });
    requireAcceptedChange(outcome);
    return outcome;
  });
  const { entities, lists } = getAppView();
  const copies = duplicates.map(({ newTrackId: id }, index) => {
    // It is there, though the user has gone to another project.
    const copy = isStillOpen(projectId) ? entities.tracks.get(id) : { ...sources[index]!, id };
    if (!copy) throw new Error(`Duplicated track not found: ${id}`);
    return copy;
  });
  if (isAwaited && isStillThere()) {
    const shown =
      copies[
        Math.max(
          0,
          (above ?? sources).findIndex(({ id }) => id === view.trackId),
        )
      ]!;
    const selectedTrackIds = copies.map(({ id }) => id);
    batchAppViewUpdates(() => {
      showTrackWithClip(shown.id, lists.clipsByTrack.get(shown.id)?.[0] ?? null);
      restoreTrackSelection({ selectedTrackIds, anchorId: shown.id });
    });
    noteChosenAfter(requestKey);
  }
  return copies;
}

type Duplication = OperationOf<"track.duplicate">;

function duplicationOf(source: TrackRecord, view: AppView, above?: TrackRecord): Duplication {
  const lanes = Array.from(view.entities.automationLanes.values()).filter(({ trackId }) => trackId === source.id);
  return {
    type: "track.duplicate",
    sourceTrackId: source.id,
    newTrackId: crypto.randomUUID(),
    clipIds: newIdsFor(listTrackClipIds(view, source.id)),
    ...(lanes.length > 0 && { automationLaneIds: newIdsFor(lanes.map(({ id }) => id)) }),
    ...(above && { orderIndex: above.orderIndex + 1 }),
    expectedVersion: source.version,
  };
}

/** A track is copied without its crossfades: they are set on the copies. */
function crossfadesOf({ clipIds }: Duplication, { entities }: AppView): readonly OperationOf<"clip.update">[] {
  return Object.entries(clipIds).flatMap(([sourceId, clipId]) => {
    const audioState = entities.clips.get(sourceId)?.audioState;
    const nextClipId = clipIds[audioState?.crossfadeToNext?.nextClipId ?? ""];
    if (!audioState?.crossfadeToNext || !nextClipId) return [];
    const crossfadeToNext = { ...audioState.crossfadeToNext, nextClipId };
    return [{ type: "clip.update", clipId, patch: { audioState: { ...audioState, crossfadeToNext } } }];
  });
}

const placeOf = ({ sourceTrackId }: Duplication, sources: readonly TrackRecord[]): number =>
  sources.find(({ id }) => id === sourceTrackId)!.orderIndex;

const newIdsFor = (ids: readonly string[]): Record<string, string> =>
  Object.fromEntries(ids.map((id) => [id, crypto.randomUUID()]));
