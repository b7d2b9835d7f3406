import type { EntitySnapshots } from "./guardedInverse.ts";
import { indexById } from "./projection.ts";
import type { ClipRecord, EngineProjectSnapshot } from "./records.ts";
import {
  guardedClipFields,
  guardedLane,
  guardedProjectMetadata,
  guardedTrackFields,
} from "./restore/comparableEntities.ts";
import { valuesEqual } from "./valueEqual.ts";

/** Something that isn't as a batch left it any more. For the project, the id is the project's. */
export interface GuardedInverseConflict {
  readonly entityType: "track" | "clip" | "automation_lane" | "project";
  readonly entityId: string;
}

/** What keeps a batch from being taken back without touching what others have done since; nothing when it is free. */
export function findGuardedInverseConflicts(
  live: EngineProjectSnapshot,
  afterSnapshots: EntitySnapshots,
  beforeSnapshots?: EntitySnapshots,
): GuardedInverseConflict[] {
  const { tracks, clips, automationLanes = [] } = live;
  const recordedTracks = [...Object.values(afterSnapshots.tracks), ...tracks];
  const project = afterSnapshots.project && guardedProjectMetadata(afterSnapshots.project);
  const isOnCreatedTrack = ({ trackId }: { readonly trackId: string | null }) =>
    trackId !== null &&
    beforeSnapshots !== undefined &&
    Object.hasOwn(afterSnapshots.tracks, trackId) &&
    !Object.hasOwn(beforeSnapshots.tracks, trackId);
  const addedTo = <Entity extends { readonly id: string; readonly trackId: string | null }>(
    entities: readonly Entity[],
    recorded: Readonly<Record<string, Entity>>,
  ) => entities.filter((entity) => isOnCreatedTrack(entity) && !Object.hasOwn(recorded, entity.id));

  // The sounds that lay over those of the batch are recorded as well, and others may go on with them.
  const isLeftAlone = (clip: ClipRecord) => {
    const earlier = beforeSnapshots?.clips[clip.id];
    return earlier !== undefined && valuesEqual({ ...earlier, name: clip.name }, clip);
  };

  return [
    ...conflicts("track", [
      ...changed(tracks, afterSnapshots.tracks, guardedTrackFields, guardedTrackFields),
      ...returned(tracks, afterSnapshots.tracks, beforeSnapshots?.tracks),
    ]),
    ...conflicts("clip", [
      ...changed(clips, afterSnapshots.clips, guardedClipFields, guardedClipFields).filter(
        (clip) => !isLeftAlone(clip),
      ),
      ...returned(clips, afterSnapshots.clips, beforeSnapshots?.clips),
    ]),
    ...(project && !valuesEqual(guardedProjectMetadata(live.project), project)
      ? [{ entityType: "project", entityId: live.projectId } as const]
      : []),
    // Taking the batch back would delete the track with everything on it.
    ...conflicts("clip", addedTo(clips, afterSnapshots.clips)),
    ...conflicts("automation_lane", [
      ...addedTo(automationLanes, afterSnapshots.automationLanes),
      ...changed(
        automationLanes,
        afterSnapshots.automationLanes,
        (lane) => guardedLane(lane, tracks),
        (lane) => guardedLane(lane, recordedTracks),
      ),
      ...returned(automationLanes, afterSnapshots.automationLanes, beforeSnapshots?.automationLanes),
    ]),
  ];
}

type Identified = { readonly id: string };
type ById<Entity> = Readonly<Record<string, Entity>>;

/** The entities that the batch left and that are gone or different now. */
function changed<Entity extends Identified>(
  live: readonly Entity[],
  after: ById<Entity>,
  readLive: (entity: Entity) => unknown,
  readRecorded: (entity: Entity) => unknown,
): Entity[] {
  const present = indexById(live);
  return Object.values(after).filter((recorded) => {
    const entity = present.get(recorded.id);
    return !entity || !valuesEqual(readLive(entity), readRecorded(recorded));
  });
}

/** The entities that the batch deleted and that are there again. */
function returned<Entity extends Identified>(
  live: readonly Entity[],
  after: ById<Entity>,
  before: ById<Entity> = {},
): Entity[] {
  const present = indexById(live);
  return Object.values(before).filter(({ id }) => !Object.hasOwn(after, id) && present.has(id));
}

function conflicts(
  entityType: GuardedInverseConflict["entityType"],
  entities: readonly Identified[],
): GuardedInverseConflict[] {
  return entities.map(({ id }) => ({ entityType, entityId: id }));
}
