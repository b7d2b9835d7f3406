/*
 * Folds a series of changes into their net effect on each track, clip and automation lane, and
 * compares that with the live project. Both searches rely on getting the newest change first: a
 * value set once then comes from the newest change, and one overwritten on each pass ends up from
 * the oldest. Reversing the input would swap the two.
 */
import type { RevertedEntity } from "@corvane/agent";
import { type EngineProjectSnapshot, type EntitySnapshots, selectById } from "@corvane/project-ops";
import type { RevertibleReceipt } from "./stagedInverse.ts";

const KINDS = [
  ["track", "tracks"],
  ["clip", "clips"],
  ["automation_lane", "automationLanes"],
] as const;

interface DeletedSince {
  readonly entity: RevertedEntity;
  /** The changes had made it themselves. */
  readonly isNew: boolean;
}

/**
 * What the changes, given with the newest first, have left in the project, and is there no more. Taking them back brings
 * only that back which they have deleted themselves.
 */
export function findDeletedSince(
  changes: readonly Pick<RevertibleReceipt, "inverse">[],
  live: EngineProjectSnapshot,
): DeletedSince[] {
  return KINDS.flatMap(([entityType, kind]) => {
    const [found, left] = [new Map<string, boolean>(), new Map<string, string | null>()];
    for (const { inverse } of changes) {
      const { [kind]: before } = inverse.beforeSnapshots;
      const { [kind]: after } = inverse.afterSnapshots;
      for (const id of [...Object.keys(before), ...Object.keys(after)]) {
        // Overwritten on purpose, so it ends as whether the entity existed before the oldest
        // change that touched it.
        found.set(id, Object.hasOwn(before, id));
        // Set once, so it holds the newest outcome. If an older change creates a clip and a newer
        // one renames it to "B", this keeps "B" while found ends as false, which makes isNew true.
        if (!left.has(id)) left.set(id, Object.hasOwn(after, id) ? nameOf(after[id]!) : null);
      }
    }
    const present = new Set(selectById<{ id: string }>(live[kind], [...left.keys()]).map(({ id }) => id));
    return [...left].flatMap(([entityId, deletedName]) =>
      deletedName === null || present.has(entityId)
        ? []
        : [{ entity: { entityType, entityId, deletedName }, isNew: !found.get(entityId) }],
    );
  });
}

/** What the changes have deleted themselves, so that taking them back brings it back. */
export function findReturning(
  changes: readonly Pick<RevertibleReceipt, "inverse">[],
  live: EngineProjectSnapshot,
): RevertedEntity[] {
  return KINDS.flatMap(([entityType, kind]) => {
    const [deleted, names] = [new Map<string, boolean>(), new Map<string, string | null>()];
    for (const { inverse } of changes) {
      const { [kind]: before } = inverse.beforeSnapshots;
      const { [kind]: after } = inverse.afterSnapshots;
      for (const id of [...Object.keys(before), ...Object.keys(after)]) {
        // The mirror image of the search above: the newest change decides whether the entity was
        // deleted, the oldest gives its name. Renamed from "A" to "B" and then deleted, it returns
        // as "A". One both created and deleted by the changes ends with null and is left out.
        if (!deleted.has(id)) deleted.set(id, !Object.hasOwn(after, id));
        names.set(id, Object.hasOwn(before, id) ? nameOf(before[id]!) : null);
      }
    }
    const present = new Set(selectById<{ id: string }>(live[kind], [...names.keys()]).map(({ id }) => id));
    return [...names].flatMap(([entityId, returningName]) =>
      returningName !== null && deleted.get(entityId) && !present.has(entityId)
        ? [{ entityType, entityId, returningName }]
        : [],
    );
  });
}

/**
 * An entity without a name gives an empty string, which the searches keep apart from null for an
 * entity that isn't there.
 */
const nameOf = (entity: EntitySnapshots[(typeof KINDS)[number][1]][string]): string =>
  "name" in entity ? entity.name : "";
