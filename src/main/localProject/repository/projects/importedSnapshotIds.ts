/*
 * Gives the tracks, clips and automation lanes of a snapshot new ids and rewrites the references
 * between them. The maps from old to new ids are complete before the first reference is renewed,
 * since a crossfade may name a clip that comes later in the list. A reference whose target is not
 * in the snapshot throws, so a broken import fails as a whole instead of being half renewed.
 */
import { randomUUID } from "node:crypto";
import type { AutomationLaneRecord, ClipRecord, EngineProjectSnapshot, ProvisionalPreview } from "@corvane/project-ops";

/** The snapshot with new ids for its tracks, clips and lanes, and without texts that were only proposed. */
export function freshenImportedSnapshotIds(
  snapshot: EngineProjectSnapshot,
  generateId: () => string = randomUUID,
): EngineProjectSnapshot {
  const { tracks, clips, automationLanes } = snapshot;
  const trackIds = new Map(tracks.map(({ id }) => [id, generateId()]));
  const clipIds = new Map(clips.map(({ id }) => [id, generateId()]));
  return {
    ...snapshot,
    tracks: tracks.map((track) => ({ ...clearProvisionalFields(track), id: renewed(trackIds, track.id) })),
    clips: clips.map((clip) => ({
      ...withRenewedCrossfade(clearProvisionalFields(clip), clipIds),
      id: renewed(clipIds, clip.id),
      trackId: renewed(trackIds, clip.trackId),
    })),
    ...(automationLanes && {
      automationLanes: automationLanes.map((lane) => withRenewedTrack({ ...lane, id: generateId() }, trackIds)),
    }),
  };
}

function renewed(ids: ReadonlyMap<string, string>, id: string): string {
  const newId = ids.get(id);
  if (newId === undefined) throw new Error(`Imported project references a missing entity "${id}"`);
  return newId;
}

function withRenewedCrossfade(clip: ClipRecord, clipIds: ReadonlyMap<string, string>): ClipRecord {
  const crossfade = clip.audioState?.crossfadeToNext;
  // Without a crossfade there is no reference to renew, and the clip goes back as it came.
  if (!clip.audioState || !crossfade) return clip;
  const crossfadeToNext = { ...crossfade, nextClipId: renewed(clipIds, crossfade.nextClipId) };
  return { ...clip, audioState: { ...clip.audioState, crossfadeToNext } };
}

function withRenewedTrack(lane: AutomationLaneRecord, trackIds: ReadonlyMap<string, string>): AutomationLaneRecord {
  const { trackId, target } = lane;
  // A lane can name its track twice, in trackId and in its target, and both must change together.
  // A null trackId stays null, and a master target names no track.
  return {
    ...lane,
    trackId: trackId === null ? null : renewed(trackIds, trackId),
    target: target.kind === "master" ? target : { ...target, trackId: renewed(trackIds, target.trackId) },
  };
}

export function clearProvisionalFields<Entity extends ProvisionalPreview>(entity: Entity): Entity {
  // Naming the fields here is what keeps them out of rest. The entity passed in is not changed.
  const {
    provisionalRavoscript,
    provisionalBaseVersion,
    provisionalPatchId,
    provisionalCreatedAt,
    provisionalAddedLines,
    provisionalRemovedLines,
    ...rest
  } = entity;
  return rest as Entity;
}
