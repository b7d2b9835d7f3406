// Clips may not pass through one another, and no name may be used twice: whoever moves several has to find an order.
import { clipsOverlap } from "../clipRules.ts";
import type { ClipRecord } from "../records.ts";

interface Identified {
  readonly id: string;
}

type PlacedClip = Pick<ClipRecord, "id" | "trackId" | "startBeat" | "lengthBeats">;

export function clipsCollide(clip: PlacedClip, other: PlacedClip): boolean {
  return (
    clip.id !== other.id &&
    clip.trackId === other.trackId &&
    clipsOverlap(clip.startBeat, clip.lengthBeats, other.startBeat, other.lengthBeats)
  );
}

/**
 * The wanted ones in an order in which each finds its place free, given how all of them stand now. Those that only
 * block one another come last, as they were given.
 */
export function orderIntoFreeSlots<Thing extends Identified>(
  wanted: readonly Thing[],
  standing: readonly Thing[],
  collide: (thing: Thing, other: Thing) => boolean,
): Thing[] {
  const blockers = new Map(
    wanted.map((thing) => [thing, new Set(standing.filter((other) => collide(thing, other)).map(({ id }) => id))]),
  );
  const ordered: Thing[] = [];
  while (blockers.size > 0) {
    const waiting = [...blockers.keys()];
    const ready = waiting.filter((thing) => blockers.get(thing)?.size === 0);
    const taken = ready.length > 0 ? ready : waiting;
    for (const thing of taken) {
      blockers.delete(thing);
      for (const [other, ids] of blockers) {
        if (collide(other, thing)) ids.add(thing.id);
        else ids.delete(thing.id);
      }
    }
    ordered.push(...taken);
  }
  return ordered;
}

/**
 * Every step by which the wanted ones get where they are to be, each into a free place. Where some only stand in each
 * other's way, one steps aside first. No two of them may want the same place, nor one that stays taken.
 */
export function handOver<Thing extends Identified>(
  wanted: readonly Thing[],
  standing: readonly Thing[],
  collide: (thing: Thing, other: Thing) => boolean,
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
    const blocked: Thing[] = [];
    for (const thing of orderIntoFreeSlots(waiting, [...places.values()], collide)) {
      if (places.values().some((other) => collide(thing, other))) blocked.push(thing);
      else take(thing);
    }
    const [first] = blocked;
    if (first) {
      for (const other of [...places.values()].filter((other) => collide(first, other))) {
        take(stepAside(other, first, [...places.values(), ...blocked]));
      }
    }
    waiting = blocked;
  }
  return steps;
}
