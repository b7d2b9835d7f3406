interface FoundEntities {
  readonly entities: ReadonlyMap<string, object>;
  readonly found: readonly object[];
}

const NOTHING: readonly never[] = Object.freeze([]);
const latest = new WeakMap<readonly string[], FoundEntities>();

/**
 * The entities that a list names, in its order; what doesn't exist is left out. The same list for as long as it would
 * hold the same: what shows a track needn't look at each of its clips whenever another track has changed.
 */
export function listedEntities<Entity extends object>(
  entities: ReadonlyMap<string, Entity>,
  ids: readonly string[] | undefined,
): readonly Entity[] {
  if (!ids || ids.length === 0) return NOTHING;
  const known = latest.get(ids);
  if (known?.entities === entities) return known.found as readonly Entity[];
  const now = ids.map((id) => entities.get(id)).filter((entity) => entity !== undefined);
  const found = known && hasSameItems(known.found, now) ? (known.found as readonly Entity[]) : now;
  latest.set(ids, { entities, found });
  return found;
}

export const hasSameItems = (one: readonly unknown[], other: readonly unknown[]): boolean =>
  one === other || (one.length === other.length && one.every((item, index) => Object.is(item, other[index])));
