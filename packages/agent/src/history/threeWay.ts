import { type Defaults, type FieldGroup, fieldOf, groupValue, same, withFields } from "./fieldGroups.ts";
import { type LeafWrite, leafKeys, nestedLeaves, writeLeaves } from "./historyLeaves.ts";

/** What became of the parts of one restore. */
export interface Tally {
  /** Also those that were as wanted already. */
  restored: number;
  /** Changed by someone else since. */
  skipped: number;
  /** Notes that were written in another meter. */
  meterSkipped: number;
}

/** The live entity with what a step changed taken to the step's other side, wherever nobody has changed it since. */
export function threeWay<Entity extends object>(
  live: Entity,
  from: Entity,
  to: Entity,
  groups: readonly FieldGroup[],
  tally: Tally,
  defaults: Defaults = {},
): Entity {
  const restored = groups.map((group) => {
    const [field = ""] = group.fields;
    if (group.isDeep) {
      return { [field]: threeWayNested(fieldOf(live, field), fieldOf(from, field), fieldOf(to, field), tally) };
    }
    const [fromValue, toValue, liveValue] = [from, to, live].map((entity) => groupValue(entity, group, defaults));
    if (!takesBack(liveValue, fromValue, toValue, tally)) return {};
    return Object.fromEntries(group.fields.map((name) => [name, fieldOf(to, name) ?? defaults[name]]));
  });
  return withFields(live, Object.assign({}, ...restored));
}

export function threeWayNested(live: unknown, from: unknown, to: unknown, tally: Tally): unknown {
  const [liveLeaves, fromLeaves, toLeaves] = [nestedLeaves(live), nestedLeaves(from), nestedLeaves(to)];
  const writes = leafKeys(fromLeaves, toLeaves)
    .filter((leaf) => takesBack(liveLeaves.get(leaf), fromLeaves.get(leaf), toLeaves.get(leaf), tally))
    .map((leaf): LeafWrite => [leaf, toLeaves.get(leaf)]);
  return writeLeaves(live, writes);
}

/** Whether the value has to be written. */
function takesBack(live: unknown, from: unknown, to: unknown, tally: Tally): boolean {
  if (same(from, to)) return false;
  const isThere = same(live, to);
  if (isThere || same(live, from)) tally.restored += 1;
  else tally.skipped += 1;
  return !isThere && same(live, from);
}
