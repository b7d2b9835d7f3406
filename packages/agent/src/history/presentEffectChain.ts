import { type InstalledEffects, valuesEqual } from "@corvane/project-ops";
import type { Tally } from "./threeWay.ts";

type Order = InstalledEffects["insertOrder"];

interface EffectStep {
  readonly from: InstalledEffects;
  readonly to: InstalledEffects;
}

/**
 * The step as if it had been made on the chain that is there now. An effect that someone else has added or removed since
 * must not keep the step's own effects from coming back or going, and one that someone else has put back is theirs.
 */
export function onPresentChain(live: InstalledEffects, { from, to }: EffectStep, tally: Tally): EffectStep {
  const [present, earlier, later] = [live.insertOrder, from.insertOrder, to.insertOrder];
  const removed = earlier.filter((kind) => !later.includes(kind));
  const added = later.filter((kind) => !earlier.includes(kind));
  const theirs = added.filter((kind) => present.includes(kind));
  tally.skipped += theirs.filter((kind) => !valuesEqual(live[kind], to[kind])).length;
  const own = { ...to, ...Object.fromEntries(theirs.map((kind) => [kind, undefined])) };
  const inPresent = (order: Order) =>
    order.filter((kind) => present.includes(kind) && earlier.includes(kind) && later.includes(kind));
  const [standing, left, wanted] = [present, earlier, later].map(inPresent) as [Order, Order, Order];
  const isMoved = !valuesEqual(left, wanted);
  const isAsRecorded = valuesEqual(present, earlier) || valuesEqual(present, later);
  const isAsLeft = valuesEqual(standing, left);
  if (isAsRecorded || (removed.length + added.length === 0 && !(isMoved && isAsLeft))) return { from, to: own };

  // In the places that they have among the others' effects.
  const placed = present.map((kind) => (isAsLeft && standing.includes(kind) ? wanted[standing.indexOf(kind)]! : kind));
  const insertOrder = placed.filter((kind) => !removed.includes(kind));
  for (const kind of added) if (!theirs.includes(kind)) insertOrder.splice(placeOf(kind, later, insertOrder), 0, kind);
  return { from: { ...from, insertOrder: present }, to: { ...own, insertOrder } };
}

/** Right behind the effect behind which it was, or else before the one before which it was. */
function placeOf(kind: Order[number], recorded: Order, present: Order): number {
  const place = recorded.indexOf(kind);
  const isThere = (other: Order[number]) => present.includes(other);
  const previous = recorded.slice(0, place).findLast(isThere);
  const next = recorded.slice(place + 1).find(isThere);
  return previous ? present.indexOf(previous) + 1 : next ? present.indexOf(next) : 0;
}
