import { firstAvailableDisplayName, normalizeDisplayName } from "../displayNames.ts";

/** A track or a clip: a clip's name is unique only on its track. */
interface Named {
  readonly id: string;
  readonly name: string;
  readonly trackId?: string;
}

export function sharesName(thing: Named, other: Named): boolean {
  return isOther(thing, other) && normalizeDisplayName(thing.name)?.key === normalizeDisplayName(other.name)?.key;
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

/** The wanted ones with names that are free once all of them have theirs. */
export function numberTakenNames<Thing extends Named>(
  wanted: readonly Thing[],
  standing: ReadonlyMap<string, Thing>,
): Thing[] {
  const renamedIds = new Set(wanted.filter((thing) => isRenamed(thing, standing.get(thing.id))).map(({ id }) => id));
  const named = [...standing.values()].filter(({ id }) => !renamedIds.has(id));
  return wanted.map((thing) => {
    if (!renamedIds.has(thing.id)) return thing;
    const free = { ...thing, name: freeName(thing, named) };
    named.push(free);
    return free;
  });
}

function isOther(thing: Named, other: Named): boolean {
  return thing.id !== other.id && thing.trackId === other.trackId;
}
