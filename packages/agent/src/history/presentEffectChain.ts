import { carryOrder, type InstalledEffects, valuesEqual } from "@corvane/project-ops";
import type { Tally } from "./threeWay.ts";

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
  const standing = (order: InstalledEffects["insertOrder"]) =>
    order.filter((kind) => [present, earlier, later].every((chain) => chain.includes(kind)));
  const isAsRecorded = valuesEqual(present, earlier) || valuesEqual(present, later);
  const isMovedSince = !valuesEqual(standing(present), standing(earlier));
  if (isAsRecorded || (removed.length + added.length === 0 && isMovedSince)) return { from, to: own };
  return {
    from: { ...from, insertOrder: present },
    to: { ...own, insertOrder: carryOrder(earlier, later, present) },
  };
}
