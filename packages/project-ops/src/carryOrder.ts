import { valuesEqual } from "./valueEqual.ts";

/**
 * A change of order, made on what somebody else has changed as well: each effect stays beside those beside which its maker has
 * put it.
 */
export function carryOrder<Item>(before: readonly Item[], mine: readonly Item[], theirs: readonly Item[]): Item[] {
  const isStanding = (item: Item) => [before, mine, theirs].every((order) => order.includes(item));
  const [earlier, wanted, present] = [before, mine, theirs].map((order) => order.filter(isStanding)) as [
    Item[],
    Item[],
    Item[],
  ];
  const staying = theirs.filter((item) => mine.includes(item) || !before.includes(item));
  const carried = valuesEqual(earlier, wanted)
    ? staying
    : staying.map((item) => (isStanding(item) ? wanted[present.indexOf(item)]! : item));
  for (const item of mine) {
    if (!before.includes(item) && !theirs.includes(item)) carried.splice(placeOf(item, mine, carried), 0, item);
  }
  return carried;
}

/** Behind all behind which it was put, or else before all others. Where these have changed places, it keeps its own. */
function placeOf<Item>(item: Item, recorded: readonly Item[], present: readonly Item[]): number {
  const place = recorded.indexOf(item);
  const [previous, next] = [recorded.slice(0, place), recorded.slice(place + 1)].map((items) =>
    items.map((other) => present.indexOf(other)).filter((at) => at >= 0),
  ) as [number[], number[]];
  const [behind, before] = [Math.max(-1, ...previous) + 1, Math.min(present.length, ...next)];
  if (behind > before) return Math.min(place, present.length);
  return previous.length > 0 || next.length === 0 ? behind : before;
}
