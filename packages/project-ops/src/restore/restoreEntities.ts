import { retimeAudioClipToTempo } from "../audioClip.ts";
import type { ProjectOperation } from "../operationForms.ts";
import type {
  AutomationLaneRecord,
  ClipRecord,
  EngineProjectSnapshot,
  ProjectMetadataRecord,
  TrackRecord,
} from "../records.ts";
import { findTrack } from "../workingSnapshot.ts";
import { buildClipRestoreOps } from "./clipRestoreOps.ts";
import { buildProjectRestoreOps } from "./projectRestoreOps.ts";
import { restoreClips } from "./restoreClips.ts";
import { clearLanes, restoreLanes } from "./restoreLanes.ts";
import { restoreTrackOrder } from "./restoreTrackOrder.ts";
import { restoreTracks } from "./restoreTracks.ts";
import { attempt, type Refusal, type Trial } from "./trial.ts";

/** The states that entities are to get, by id; null for one that is to go. What isn't named stays as it is. */
export interface WantedEntities {
  readonly project?: ProjectMetadataRecord;
  readonly tracks: ReadonlyMap<string, TrackRecord | null>;
  readonly clips: ReadonlyMap<string, ClipRecord | null>;
  readonly automationLanes: ReadonlyMap<string, AutomationLaneRecord | null>;
}

export interface EntityRestore {
  /** They apply to the given snapshot as one batch. */
  readonly operations: readonly ProjectOperation[];
  /** What stays as it is, wholly or in part. */
  readonly kept: readonly KeptEntity[];
}

export interface KeptEntity {
  readonly entityType: "track" | "clip" | "automation_lane";
  readonly entityId: string;
  readonly reason: string;
}

/**
 * The operations that bring entities back to earlier states, in an order in which the engine takes them all: what
 * another needs comes before it, and a track goes only once nothing of anyone's is left on it.
 */
export function restoreEntities(live: EngineProjectSnapshot, wanted: WantedEntities): EntityRestore {
  // Clips are planned by themselves: no track, device or lane depends on them.
  const trial: Trial = { snapshot: { ...live, clips: [] }, operations: [] };
  if (wanted.project) attempt(trial, buildProjectRestoreOps(wanted.project, live.project));
  const clearedLanes = clearLanes(trial, wanted.automationLanes);

  const removedTrackIds = live.tracks.map(({ id }) => id).filter((id) => wanted.tracks.get(id) === null);
  const goingTrackIds = new Set(
    removedTrackIds.filter(
      (id) => !isHeld(id, live.clips, wanted.clips) && !isHeld(id, live.automationLanes, wanted.automationLanes),
    ),
  );
  const trackRefusals = restoreTracks(trial, statesIn(wanted.tracks), goingTrackIds);

  const { tempo } = trial.snapshot.project;
  const named = live.clips.filter(({ id }) => wanted.clips.has(id));
  const trackIds = new Set([...named, ...statesIn(wanted.clips)].map(({ trackId }) => trackId));
  const standing = live.clips.filter(({ id, trackId }) => trackIds.has(trackId) && wanted.clips.get(id) !== null);
  const restored = restoreClips(
    tempo === live.project.tempo ? standing : standing.map((clip) => retimeAudioClipToTempo(clip, tempo)),
    statesIn(wanted.clips),
    new Set(trial.snapshot.tracks.map(({ id }) => id)).difference(goingTrackIds),
    tempo,
  );

  const emptiedTrackIds = goingTrackIds.difference(restored.usedTrackIds);
  const going = named.filter(({ id, trackId }) => wanted.clips.get(id) === null && !emptiedTrackIds.has(trackId));
  trial.operations.push(...going.flatMap((clip) => buildClipRestoreOps(undefined, clip).ops), ...restored.operations);
  for (const trackId of emptiedTrackIds) attempt(trial, [{ type: "track.delete", trackId }]);
  restoreTrackOrder(
    trial,
    statesIn(wanted.tracks).filter((track) => track.orderIndex !== findTrack(live, track.id)?.orderIndex),
  );

  const laneRefusals = restoreLanes(trial, statesIn(wanted.automationLanes), clearedLanes);
  const used = removedTrackIds.filter((id) => !emptiedTrackIds.has(id));
  return {
    operations: trial.operations,
    kept: [
      ...keep("track", trackRefusals),
      ...keep(
        "track",
        used.map((id) => ({ id, reason: "The track holds clips or automation of others" })),
      ),
      ...keep(
        "clip",
        restored.keptIds.map((id) => ({ id, reason: "Other clips are in the place of this clip" })),
      ),
      ...keep("automation_lane", laneRefusals),
    ],
  };
}

/** Whether anything on the track is neither to go nor to move elsewhere. */
function isHeld<Entity extends { readonly id: string; readonly trackId: string | null }>(
  onTrackId: string,
  entities: readonly Entity[] = [],
  wanted: ReadonlyMap<string, Entity | null>,
): boolean {
  return entities.some(({ id, trackId }) => {
    const state = wanted.get(id);
    return trackId === onTrackId && (state === undefined || state?.trackId === onTrackId);
  });
}

function statesIn<State>(wanted: ReadonlyMap<string, State | null>): State[] {
  return [...wanted.values()].filter((state) => state !== null);
}

function keep(entityType: KeptEntity["entityType"], refusals: readonly Refusal[]): KeptEntity[] {
  return refusals.map(({ id, reason }) => ({ entityType, entityId: id, reason }));
}
