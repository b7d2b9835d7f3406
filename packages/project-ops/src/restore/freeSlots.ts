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
  const queue = new Queue(wanted, standing, collide);
  return [...queue.takeFree(), ...queue.waiting];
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
  const queue = new Queue(wanted, standing, collide);
  const steps: Thing[] = [];
  for (;;) {
    steps.push(...queue.takeFree());
    if (queue.waiting.length === 0) return steps;
    for (const { blocker, wayOf } of queue.findKnots()) {
      const aside = stepAside(blocker, wayOf, [...queue.places.values(), ...queue.waiting]);
      queue.place(aside);
      steps.push(aside);
    }
  }
}

/** Who still waits for a place, and for whom. Two exchanged tracks have a thousand clips, so nobody is asked twice. */
class Queue<Thing extends Placed> {
  readonly places: Map<string, Thing>;
  readonly #collide: Collide<Thing>;
  readonly #blockerIds: Map<Thing, Set<string>>;
  readonly #waitingFor: Map<string | undefined, Set<Thing>>;

  constructor(wanted: readonly Thing[], standing: readonly Thing[], collide: Collide<Thing>) {
    this.places = new Map(standing.map((thing) => [thing.id, thing]));
    this.#collide = collide;
    this.#waitingFor = new Map(
      [...Map.groupBy(wanted, ({ trackId }) => trackId)].map(([trackId, things]) => [trackId, new Set(things)]),
    );
    const standingOn = Map.groupBy(standing, ({ trackId }) => trackId);
    const blockersOf = (thing: Thing) => (standingOn.get(thing.trackId) ?? []).filter((other) => collide(thing, other));
    this.#blockerIds = new Map(wanted.map((thing) => [thing, new Set(blockersOf(thing).map(({ id }) => id))]));
  }

  get waiting(): readonly Thing[] {
    return [...this.#blockerIds.keys()];
  }

  takeFree(): Thing[] {
    const taken: Thing[] = [];
    for (;;) {
      const ready = this.waiting.filter((thing) => this.#blockerIds.get(thing)?.size === 0);
      if (ready.length === 0) return taken;
      for (const thing of ready) {
        this.#blockerIds.delete(thing);
        this.#waitingFor.get(thing.trackId)?.delete(thing);
        this.place(thing);
      }
      taken.push(...ready);
    }
  }

  place(thing: Thing): void {
    const leftTrackId = this.places.get(thing.id)?.trackId;
    this.places.set(thing.id, thing);
    for (const other of this.#waitingFor.get(leftTrackId) ?? []) this.#blockerIds.get(other)?.delete(thing.id);
    for (const other of this.#waitingFor.get(thing.trackId) ?? []) {
      if (this.#collide(other, thing)) this.#blockerIds.get(other)?.add(thing.id);
    }
  }

  /** Who has to step aside: one for every circle of those that wait for one another, and whoever never goes. */
  findKnots(): { readonly blocker: Thing; readonly wayOf: Thing }[] {
    const waiting = new Map(this.waiting.map((thing) => [thing.id, thing]));
    const firstBlockerId = (thing: Thing) => this.#blockerIds.get(thing)!.values().next().value!;
    const starts = new Map<string, string>();
    const knots = new Map<string, Thing>();
    for (const [start, first] of waiting) {
      let thing = first;
      while (!starts.has(thing.id)) {
        starts.set(thing.id, start);
        const blocker = waiting.get(firstBlockerId(thing));
        if (!blocker) knots.set(firstBlockerId(thing), thing);
        else if (starts.get(blocker.id) === start) knots.set(firstBlockerId(blocker), blocker);
        thing = blocker ?? thing;
      }
    }
    return [...knots].map(([id, wayOf]) => ({ blocker: this.places.get(id)!, wayOf }));
  }
}
