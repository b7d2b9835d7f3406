import { type EngineProjectSnapshot, type EntitySnapshots, indexById } from "@corvane/project-ops";
import type { Tally } from "./threeWay.ts";

/** What is to be restored, and where it is to be counted. */
export interface RestoreStep {
  readonly live: EngineProjectSnapshot;
  /** As the step left the project, or as it found it when it is to be done again. */
  readonly from: EntitySnapshots;
  readonly to: EntitySnapshots;
  readonly tally: Tally;
}

/** The state that each entity is to get, by id; null for one that is to go. */
export type Wanted<Entity> = Map<string, Entity | null>;

interface EntityPlan<Entity> {
  readonly live: readonly Entity[];
  readonly from: readonly Entity[];
  readonly to: readonly Entity[];
  /** Whether nobody has changed the entity since it was recorded. */
  isAsRecorded(current: Entity, recorded: Entity): boolean;
  merge(current: Entity, expected: Entity, target: Entity): Entity;
  /** What is to come back; undefined when it can't. Counts either. */
  recreate(target: Entity): Entity | undefined;
}

/** An entity goes or comes back only whole, and only when nobody has changed it since. */
export function planEntities<Entity extends { readonly id: string }>(
  { live, from, to, isAsRecorded, merge, recreate }: EntityPlan<Entity>,
  tally: Tally,
): Wanted<Entity> {
  const [present, earlier, later] = [indexById(live), indexById(from), indexById(to)];
  const wanted: Wanted<Entity> = new Map();
  for (const id of new Set([...earlier.keys(), ...later.keys()])) {
    const [current, expected, target] = [present.get(id), earlier.get(id), later.get(id)];
    if (current && expected && target) {
      wanted.set(id, merge(current, expected, target));
    } else if (current) {
      const isUnchanged = isAsRecorded(current, (expected ?? target)!);
      if (isUnchanged) tally.restored += 1;
      else tally.skipped += 1;
      if (isUnchanged && expected) wanted.set(id, null);
    } else if (target && expected) {
      // One that the step left as it was has nothing to take back.
      if (!isAsRecorded(target, expected)) tally.skipped += 1;
    } else if (target) {
      const returning = recreate(target);
      if (returning) wanted.set(id, returning);
    }
  }
  return wanted;
}
