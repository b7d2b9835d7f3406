import type { AutomationLaneRecord, ClipRecord, ProjectMetadataRecord, TrackRecord } from "@corvane/project-ops";

/** What a change is going to do, by entity id: some of its fields, or null for one that it deletes. */
export interface IntentPatch {
  readonly clips?: EntityPatches<ClipRecord>;
  readonly tracks?: EntityPatches<TrackRecord>;
  readonly automationLanes?: EntityPatches<AutomationLaneRecord>;
  readonly metadata?: Partial<ProjectMetadataRecord>;
}

export type EntityPatches<Entity> = Readonly<Record<string, Partial<Entity> | null>>;

/** A change that is shown while it is still on its way to the store. */
export interface ChangeIntent {
  /** The change's client operation id. */
  readonly requestKey: string;
  readonly issuedAt: number;
  readonly patch: IntentPatch;
}

/**
 * An older intent without what a newer one has settled meanwhile: the accepted state holds the newer values, over which
 * the older ones must not be laid again.
 */
export function withoutSettledFields(older: IntentPatch, accepted: IntentPatch): IntentPatch {
  return {
    ...(older.clips && { clips: withoutSettledEntities(older.clips, accepted.clips) }),
    ...(older.tracks && { tracks: withoutSettledEntities(older.tracks, accepted.tracks) }),
    ...(older.automationLanes && {
      automationLanes: withoutSettledEntities(older.automationLanes, accepted.automationLanes),
    }),
    ...(older.metadata && { metadata: withoutFields(older.metadata, accepted.metadata ?? {}) }),
  };
}

function withoutSettledEntities<Entity>(
  older: EntityPatches<Entity>,
  accepted: EntityPatches<Entity> = {},
): EntityPatches<Entity> {
  const remaining = Object.entries(older).flatMap(([id, patch]): [string, Partial<Entity> | null][] => {
    if (patch === null || !Object.hasOwn(accepted, id)) return [[id, patch]];
    const settled = accepted[id];
    if (!settled) return [];
    const rest = withoutFields(patch, settled);
    return Object.keys(rest).length > 0 ? [[id, rest]] : [];
  });
  return Object.fromEntries(remaining);
}

function withoutFields<Fields extends object>(fields: Fields, taken: object): Partial<Fields> {
  return Object.fromEntries(Object.entries(fields).filter(([key]) => !Object.hasOwn(taken, key))) as Partial<Fields>;
}
