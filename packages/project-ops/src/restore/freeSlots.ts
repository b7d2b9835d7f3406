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

/** Finds among some things those that may collide with one, and as few others as it can. */
type Neighbours<Thing> = (things: readonly Thing[]) => (thing: Thing) => Iterable<Thing>;

function onSameTrack<Thing extends Placed>(things: readonly Thing[]): (thing: Thing) => Iterable<Thing> {
  const byTrack = Map.groupBy(things, ({ trackId }) => trackId);
  return ({ trackId }) => byTrack.get(trackId) ?? [];
}

/**
 * The wanted ones in an order in which each finds its place free, given how all of them stand now. Those that only
 * block one another come last, as they were given.
 */
export function orderIntoFreeSlots<Thing extends Placed>(
  wanted: readonly Thing[],
  standing: readonly Thing[],
  collide: Collide<Thing>,
): Thing[] {
  const queue = new Queue(wanted, standing, collide, onSameTrack);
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
  neighbours: Neighbours<Thing> = onSameTrack,
): Thing[] {
  const queue = new Queue(wanted, standing, collide, neighbours);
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

/** Who still waits for a place, and for whom. A song has thousands of clips, so only neighbours are asked. */
class Queue<Thing extends Placed> {
  readonly places: Map<string, Thing>;
  readonly #collide: Collide<Thing>;
  readonly #wantedNear: (thing: Thing) => Iterable<Thing>;
  readonly #blockerIds: Map<Thing, Set<string>>;
  /** The same the other way round: who waits for each. */
  readonly #waitingFor = new Map<string, Set<Thing>>();
  /** Those of whom someone has got out of the way since the last look, and in the beginning all. */
  #freed: Set<Thing>;
  readonly #ranks: ReadonlyMap<Thing, number>;

  constructor(
    wanted: readonly Thing[],
    standing: readonly Thing[],
    collide: Collide<Thing>,
    neighbours: Neighbours<Thing>,
  ) {
    this.places = new Map(standing.map((thing) => [thing.id, thing]));
    this.#collide = collide;
    this.#wantedNear = neighbours(wanted);
    this.#blockerIds = new Map(wanted.map((thing) => [thing, new Set()]));
    this.#freed = new Set(wanted);
    this.#ranks = new Map(wanted.map((thing, index) => [thing, index]));
    const standingNear = neighbours(standing);
    for (const thing of wanted) {
      for (const other of standingNear(thing)) if (collide(thing, other)) this.#block(thing, other.id);
    }
  }

  get waiting(): readonly Thing[] {
    return [...this.#blockerIds.keys()];
  }

  takeFree(): Thing[] {
    const taken: Thing[] = [];
    for (;;) {
      const ready = [...this.#freed]
        .filter((thing) => this.#blockerIds.get(thing)?.size === 0)
        .sort((a, b) => this.#ranks.get(a)! - this.#ranks.get(b)!);
      this.#freed = new Set();
      if (ready.length === 0) return taken;
      for (const thing of ready) {
        this.#blockerIds.delete(thing);
        this.place(thing);
      }
      taken.push(...ready);
    }
  }

  place(thing: Thing): void {
    this.places.set(thing.id, thing);
    for (const other of this.#waitingFor.get(thing.id) ?? []) {
      this.#blockerIds.get(other)?.delete(thing.id);
      this.#freed.add(other);
    }
    this.#waitingFor.delete(thing.id);
    for (const other of this.#wantedNear(thing)) {
      if (this.#blockerIds.has(other) && this.#collide(other, thing)) this.#block(other, thing.id);
    }
  }

  #block(thing: Thing, id: string): void {
    this.#blockerIds.get(thing)?.add(id);
    const waiting = this.#waitingFor.get(id) ?? new Set();
    this.#waitingFor.set(id, waiting.add(thing));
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
