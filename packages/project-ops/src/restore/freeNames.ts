import { firstAvailableDisplayName, normalizeDisplayName } from "../displayNames.ts";

/** A track or a clip: a clip's name is unique only on its track. */
interface Named {
  readonly id: string;
  readonly name: string;
  readonly trackId?: string;
}

export function sharesName(thing: Named, other: Named): boolean {
  return isOther(thing, other) && nameKey(thing) === nameKey(other);
}

export function isRenamed(thing: Named, present: Named | undefined): boolean {
  return thing.name !== present?.name || thing.trackId !== present.trackId;
}

/** Its name, with a number when another has it. */
export function freeName(thing: Named, others: Iterable<Named>): string {
  // Older projects can hold nameless things.
  if (!normalizeDisplayName(thing.name)) return thing.name;
  const taken = [...others].filter((other) => isOther(thing, other)).map(({ name }) => name);
  return firstAvailableDisplayName(thing.name, taken);
}

/** The wanted ones with names that are free once all of them have theirs: whose name is taken gets a number. */
export function numberTakenNames<Thing extends Named>(
  wanted: readonly Thing[],
  standing: ReadonlyMap<string, Thing>,
): Thing[] {
  const renamedIds = new Set(wanted.filter((thing) => isRenamed(thing, standing.get(thing.id))).map(({ id }) => id));
  const named = [...standing.values()].filter(({ id }) => !renamedIds.has(id));
  const takenKeys = new Set(named.map(nameKey));
  // First those that can have their own, so that no number takes it from them.
  const collidingIds = new Set<string>();
  for (const thing of wanted) {
    if (!renamedIds.has(thing.id)) continue;
    if (takenKeys.has(nameKey(thing))) collidingIds.add(thing.id);
    else named.push(thing);
    takenKeys.add(nameKey(thing));
  }
  return wanted.map((thing) => {
    if (!collidingIds.has(thing.id)) return thing;
    const numbered = { ...thing, name: freeName(thing, named) };
    named.push(numbered);
    return numbered;
  });
}

function isOther(thing: Named, other: Named): boolean {
  return thing.id !== other.id && thing.trackId === other.trackId;
}

/** The same for two that can't both have their names. */
export function nameKey({ trackId = "", name }: Named): string {
  return `${trackId}/${normalizeDisplayName(name)?.key ?? ""}`;
}
