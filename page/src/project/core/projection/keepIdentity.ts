/*
 * Hands back the earlier object in place of a new one that equals it, so that a comparison by
 * identity finds no change. keepSameLists swaps equal lists first, since keepSameMap compares
 * values only by identity.
 */
import { valuesEqual } from "@corvane/project-ops";

// Views and caches look only at whether something is the very same: what holds the same has to stay it.

export const keepEqual = <Value>(before: Value | undefined, now: Value): Value =>
  before !== undefined && valuesEqual(before, now) ? before : now;

export const sameIfEqual = (before: readonly string[], now: readonly string[]): readonly string[] =>
  before.length === now.length && before.every((id, index) => id === now[index]) ? before : now;

export function keepSameMap<Value>(
  before: ReadonlyMap<string, Value> | undefined,
  now: ReadonlyMap<string, Value>,
): ReadonlyMap<string, Value> {
  // Without an earlier map the sizes already differ. Order isn't compared: the same entries in
  // another order count as the same map.
  const isSame = before?.size === now.size && now.entries().every(([id, value]) => before.get(id) === value);
  return before && isSame ? before : now;
}

export function keepSameLists(
  before: ReadonlyMap<string, readonly string[]> | undefined,
  now: ReadonlyMap<string, readonly string[]>,
): ReadonlyMap<string, readonly string[]> {
  return keepSameMap(before, new Map(Array.from(now, ([id, list]) => [id, keepEqual(before?.get(id), list)])));
}
