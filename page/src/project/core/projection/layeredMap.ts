/**
 * So many changes may lie over a map before they are worth a copy of it. After a copy, all of it has to be compared: an
 * edit of dozens of clips at once shouldn't need one every time.
 */
const MAX_CHANGES = 500;

/** Null takes an entry away. */
type Changes<Value> = ReadonlyMap<string, Value | null>;

/** The map with these changes. Copying thousands of clips for each edit would take longer than all the rest of it. */
export function withChanges<Value extends object>(
  map: ReadonlyMap<string, Value>,
  changes: Changes<Value>,
): ReadonlyMap<string, Value> {
  if (changes.size === 0) return map;
  const [base, earlier] = map instanceof LayeredMap ? [map.base, map.changes] : [map, []];
  const layered = new LayeredMap<Value>(base, new Map([...earlier, ...changes]));
  return layered.changes.size > MAX_CHANGES ? new Map(layered) : layered;
}

/** The ids under which the two may differ: all of them, unless both came from the same map. */
export function idsToCompare<Value extends object>(
  before: ReadonlyMap<string, Value>,
  after: ReadonlyMap<string, Value>,
): Iterable<string> {
  const [old, now] = [before, after].map((map) => (map instanceof LayeredMap ? map : new LayeredMap(map, new Map())));
  const [one, other] = old.base === now.base ? [old.changes, now.changes] : [before, after];
  return new Set([...one.keys(), ...other.keys()]);
}

/** Reads like a `Map`. What changed keeps its place, and what is new comes last. */
class LayeredMap<Value extends object> implements ReadonlyMap<string, Value> {
  readonly base: ReadonlyMap<string, Value>;
  readonly changes: Changes<Value>;
  readonly size: number;

  constructor(base: ReadonlyMap<string, Value>, changes: Changes<Value>) {
    this.base = base;
    this.changes = changes;
    let { size } = base;
    for (const [id, value] of changes) size += Number(value !== null) - Number(base.has(id));
    this.size = size;
  }

  get(id: string): Value | undefined {
    const changed = this.changes.get(id);
    return changed === undefined ? this.base.get(id) : (changed ?? undefined);
  }

  has(id: string): boolean {
    return this.get(id) !== undefined;
  }

  forEach(visit: (value: Value, id: string, map: ReadonlyMap<string, Value>) => void): void {
    for (const [id, value] of this) visit(value, id, this);
  }

  *entries(): Generator<[string, Value], undefined> {
    for (const entry of this.base) {
      const changed = this.changes.get(entry[0]);
      if (changed === undefined) yield entry;
      else if (changed) yield [entry[0], changed];
    }
    for (const [id, value] of this.changes) if (value && !this.base.has(id)) yield [id, value];
  }

  keys(): MapIterator<string> {
    return this.entries().map(([id]) => id);
  }

  values(): MapIterator<Value> {
    return this.entries().map(([, value]) => value);
  }

  [Symbol.iterator](): Generator<[string, Value], undefined> {
    return this.entries();
  }
}
