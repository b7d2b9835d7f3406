// Clips may not pass through one another, and no name may be used twice: whoever moves several has to find an order.
import { clipsOverlap } from "../clipRules.ts";
import type { ClipRecord } from "../records.ts";

/** A clip, or a track: tracks exclude one another wherever they are. */
interface Placed {
  readonly id: string;
  readonly trackId?: string;
}

export function clipsCollide(
  clip: Pick<ClipRecord, "id" | "trackId" | "startBeat" | "lengthBeats">,
  other: Pick<ClipRecord, "id" | "trackId" | "startBeat" | "lengthBeats">,
): boolean {
  return (
    clip.trackId === other.trackId &&
    clip.id !== other.id &&
    clipsOverlap(clip.startBeat, clip.lengthBeats, other.startBeat, other.lengthBeats)
  );
}

/** Whether the one can't have its place while the other is where it is. Only asked of two on the same track. */
type Collide<Thing> = (thing: Thing, other: Thing) => boolean;

/**
 * The wanted ones in an order in which each finds its place free, given how all of them stand now. Those that only
 * block one another come last, as they were given.
 */
export function orderIntoFreeSlots<Thing extends Placed>(
  wanted: readonly Thing[],
  standing: readonly Thing[],
  collide: Collide<Thing>,
): Thing[] {
  const { free, blocked } = findFreeOrder(wanted, standing, collide);
  return [...free, ...blocked];
}

function findFreeOrder<Thing extends Placed>(
  wanted: readonly Thing[],
  standing: readonly Thing[],
  collide: Collide<Thing>,
): { readonly free: readonly Thing[]; readonly blocked: readonly Thing[] } {
  const standingOn = Map.groupBy(standing, ({ trackId }) => trackId);
  const blockersOf = (thing: Thing) => standingOn.get(thing.trackId)?.filter((other) => collide(thing, other)) ?? [];
  const blockerIds = new Map(wanted.map((thing) => [thing, new Set(blockersOf(thing).map(({ id }) => id))]));

  const free: Thing[] = [];
  for (;;) {
    const ready = [...blockerIds.keys()].filter((thing) => blockerIds.get(thing)?.size === 0);
    if (ready.length === 0) return { free, blocked: [...blockerIds.keys()] };
    for (const thing of ready) {
      blockerIds.delete(thing);
      for (const [other, ids] of blockerIds) {
        if (other.trackId === thing.trackId && collide(other, thing)) ids.add(thing.id);
        else ids.delete(thing.id);
      }
    }
    free.push(...ready);
  }
}

/**
 * Every step by which the wanted ones get where they are to be, each into a free place. Where some only stand in each
 * other's way, one steps aside first. No two of them may want the same place, nor one that stays taken.
 */
export function handOver<Thing extends Placed>(
  wanted: readonly Thing[],
  standing: readonly Thing[],
  collide: Collide<Thing>,
  stepAside: (thing: Thing, wayOf: Thing, everything: readonly Thing[]) => Thing,
): Thing[] {
  const places = new Map(standing.map((thing) => [thing.id, thing]));
  const steps: Thing[] = [];
  const take = (thing: Thing) => {
    places.set(thing.id, thing);
    steps.push(thing);
  };

  let waiting = wanted;
  while (waiting.length > 0) {
    const { free, blocked } = findFreeOrder(waiting, [...places.values()], collide);
    free.forEach(take);
    const [first] = blocked;
    if (first) {
      const inTheWay = [...places.values()].filter((other) => other.trackId === first.trackId && collide(first, other));
      for (const other of inTheWay) take(stepAside(other, first, [...places.values(), ...blocked]));
    }
    waiting = blocked;
  }
  return steps;
}
