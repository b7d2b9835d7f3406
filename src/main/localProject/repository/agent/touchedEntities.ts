/*
 * Turns mutation impacts into one list of distinct entities. The impacts share a Map keyed by type
 * and id, so an entity met again keeps its first place.
 */
import type { MutationImpact, RevertedEntity } from "@corvane/agent";
import type { DeepReadonly } from "@corvane/project-ops";

type Impact = DeepReadonly<MutationImpact>;

/** Everything that the mutations touched, each thing once. */
export function entitiesOf(projectId: string, ...impacts: readonly Impact[]): RevertedEntity[] {
  const entities = new Map<string, RevertedEntity>();
  for (const impact of impacts) addReceiptEntities(entities, projectId, impact);
  return [...entities.values()];
}

/**
 * Adds to the caller's map, which may already hold entities from other impacts.
 */
export function addReceiptEntities(entities: Map<string, RevertedEntity>, projectId: string, impact: Impact): void {
  const add = (entityType: RevertedEntity["entityType"], ...ids: readonly string[]) => {
    for (const entityId of ids) {
      const reference = entityReference({ entityType, entityId });
      if (!entities.has(reference)) entities.set(reference, { entityType, entityId });
    }
  };
  // An id that is both affected and deleted is entered once.
  add("track", ...impact.affectedTrackIds, ...impact.deletedTrackIds);
  add("clip", ...impact.affectedClipIds, ...impact.deletedClipIds);
  add("automation_lane", ...impact.affectedAutomationLaneIds, ...impact.deletedAutomationLaneIds);
  if (impact.projectUpdated) add("project", projectId);
}

/** The form in which a step of the agent's ledger names what it touched. */
export function entityReference({ entityType, entityId }: RevertedEntity): string {
  // The type in front keeps a track and a clip with the same id apart.
  return `${entityType}:${entityId}`;
}
