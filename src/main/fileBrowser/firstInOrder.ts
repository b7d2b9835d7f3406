/*
 * Sorts short runs, then merges them in pairs until one is left, yielding to the event loop after
 * each step. With a count of 2000, 2500 items make runs of 1000, 1000 and 500, then 2000 and 500,
 * then 2000.
 */
import { setImmediate } from "node:timers/promises";

/** So many names are compared in a few milliseconds. */
const RUN_LENGTH = 1000;

/** As `items.sort(compare).slice(0, count)`, but with breaks in which other work goes on. */
export async function firstInOrder<Item>(
  items: readonly Item[],
  compare: (a: Item, b: Item) => number,
  count: number,
): Promise<Item[]> {
  let runs: Item[][] = [];
  for (let start = 0; start < items.length; start += RUN_LENGTH) {
    runs.push(items.slice(start, start + RUN_LENGTH).sort(compare));
    await setImmediate();
  }
  while (runs.length > 1) {
    const merged: Item[][] = [];
    for (let index = 0; index < runs.length; index += 2) {
      // Cutting here loses nothing: what lies beyond count in one run can't be among the first
      // count overall.
      merged.push(merge(runs[index]!, runs[index + 1] ?? [], compare, count));
      await setImmediate();
    }
    runs = merged;
  }
  return runs[0]?.slice(0, count) ?? [];
}

function merge<Item>(a: readonly Item[], b: readonly Item[], compare: (a: Item, b: Item) => number, count: number) {
  const merged: Item[] = [];
  let [nextOfA, nextOfB] = [0, 0];
  while (merged.length < count && (nextOfA < a.length || nextOfB < b.length)) {
    // Ties go to the earlier run, which keeps the sort stable.
    const isFromA = nextOfB >= b.length || (nextOfA < a.length && compare(a[nextOfA]!, b[nextOfB]!) <= 0);
    merged.push(isFromA ? a[nextOfA++]! : b[nextOfB++]!);
  }
  return merged;
}
