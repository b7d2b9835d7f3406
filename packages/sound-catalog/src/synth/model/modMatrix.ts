import { clampNumber } from "../../clamp.ts";
import { isRecord } from "../../record.ts";
import type { SynthModDestinationId } from "./modDestinationTable.ts";
import {
  isSynthModRoutePair,
  MOD_SOURCE_LOOKUP,
  MOD_TARGET_LOOKUP,
  type SynthModRoute,
  type SynthModRouteRemoval,
  type SynthModRouteUpdate,
  type SynthModSlot,
  type SynthModSourceId,
  synthModRouteKey,
} from "./modRoute.ts";

/**
 * An update of the matrix takes one of two forms, told apart by `isSlotModMatrix`: a keyed list sets and removes single
 * routes; a slot list, in which some entry has no valid pair, replaces the whole matrix.
 */
export type SynthModMatrixEntry = SynthModSlot | SynthModRouteUpdate;

export const OFF_SLOT: SynthModSlot = Object.freeze({ source: "off", target: "off", depth: 0 });

/** The routes that any stored matrix stands for: one for each pair, where repeated pairs add up. */
export function normalizeSynthModMatrix(value: unknown): SynthModRoute[] {
  if (!Array.isArray(value)) return [];
  const routes = new Map<string, SynthModRoute>();
  for (const entry of value) {
    const slot = normalizeSlot(entry);
    if (!isSynthModRoutePair(slot)) continue;
    const key = synthModRouteKey(slot);
    routes.set(key, { ...slot, depth: (routes.get(key)?.depth ?? 0) + slot.depth });
  }
  return Array.from(routes.values(), (route) => ({ ...route, depth: clampDepth(route.depth) }));
}

export function applySynthModMatrixUpdate(routes: unknown, updates: readonly unknown[]): SynthModRoute[] {
  if (isSlotModMatrix(updates)) return normalizeSynthModMatrix(updates);
  const merged = combineKeyed(normalizeSynthModMatrix(routes), updates);
  return merged.filter((entry): entry is SynthModRoute => !isRemoval(entry));
}

/** One update that does what `base` followed by `updates` would. */
export function combineSynthModMatrixUpdates(
  base: readonly unknown[] | null | undefined,
  updates: readonly unknown[] | null | undefined,
): SynthModMatrixEntry[] | undefined {
  if (!updates) return base ? normalizeSynthModMatrixUpdate(base) : undefined;
  if (!base || isSlotModMatrix(updates)) return normalizeSynthModMatrixUpdate(updates);
  if (isSlotModMatrix(base)) return applyKeyedToSlots(base, updates);
  return combineKeyed(combineKeyed([], base), updates);
}

/** The update that turns `from` into `to`, keyed unless the order of the routes would come out differently. */
export function diffSynthModMatrix(from: readonly unknown[], to: readonly unknown[]): SynthModMatrixEntry[] {
  const after = copyEntries(to);
  if (isSlotModMatrix(to)) return after;
  const before = copyEntries(from);
  const depths = new Map(before.map((entry) => [synthModRouteKey(entry), depthOf(entry)]));
  const kept = new Set(after.map(synthModRouteKey));
  const update: SynthModMatrixEntry[] = after.filter((entry) => {
    const key = synthModRouteKey(entry);
    return !depths.has(key) || depths.get(key) !== depthOf(entry);
  });
  for (const entry of before) {
    if (!isSynthModRoutePair(entry) || kept.has(synthModRouteKey(entry))) continue;
    update.push({ source: entry.source, target: entry.target, remove: true });
  }
  if (after.some(isRemoval) || isSameMatrix(applySynthModMatrixUpdate(from, update), after)) return update;
  // The empty slot makes this a slot list, which replaces the matrix, order included.
  return [...after, { ...OFF_SLOT }];
}

export function isSlotModMatrix(entries: readonly unknown[]): boolean {
  return entries.some((entry) => !isSynthModRoutePair(normalizeSlot(entry)));
}

export function normalizeSynthModMatrixUpdate(updates: readonly unknown[]): SynthModMatrixEntry[] {
  return isSlotModMatrix(updates) ? updates.map(normalizeSlot) : combineKeyed([], updates);
}

/** Removals stay in the result: an update that is still to be applied has to go on deleting. */
export function combineKeyed(base: readonly unknown[], updates: readonly unknown[]): SynthModRouteUpdate[] {
  const entries = copyEntries(base) as SynthModRouteUpdate[];
  const places = new Map(entries.map((entry, place) => [synthModRouteKey(entry), place]));
  for (const update of updates) {
    const entry = normalizeKeyedEntry(update);
    if (!entry) continue;
    const key = synthModRouteKey(entry);
    const place = places.get(key);
    if (place === undefined) places.set(key, entries.push(entry) - 1);
    else entries[place] = entry;
  }
  return entries;
}

/** Keyed changes to a slot list, which stays one: a removed route leaves an empty slot behind. */
export function applyKeyedToSlots(slots: readonly unknown[], updates: readonly unknown[]): SynthModSlot[] {
  const result = slots.map(normalizeSlot);
  for (const update of updates) {
    const entry = normalizeKeyedEntry(update);
    if (!entry) continue;
    let route = isRemoval(entry) ? undefined : entry;
    for (const [place, slot] of result.entries()) {
      if (slot.source !== entry.source || slot.target !== entry.target) continue;
      // Slots of one pair add up, so a second one left standing would still sound after the route was set or removed.
      result[place] = route ?? { ...OFF_SLOT };
      route = undefined;
    }
    if (route) result.push(route);
  }
  return result;
}

export function normalizeSlot(entry: unknown): SynthModSlot {
  const { source, target, depth } = isRecord(entry) ? entry : {};
  return { source: normalizeModSource(source), target: normalizeModTarget(target), depth: clampDepth(depth) };
}

export function normalizeKeyedEntry(entry: unknown): SynthModRouteUpdate | undefined {
  if (!isRecord(entry)) return undefined;
  const slot = normalizeSlot(entry);
  if (!isSynthModRoutePair(slot)) return undefined;
  if (entry.remove === true) return { source: slot.source, target: slot.target, remove: true };
  return Number.isFinite(entry.depth) ? slot : undefined;
}

export function isRemoval(entry: unknown): entry is SynthModRouteRemoval {
  return isRecord(entry) && Object.hasOwn(entry, "remove");
}

export function normalizeModSource(value: unknown): SynthModSourceId | "off" {
  // Envelope 2 was once the filter's own.
  if (value === "filterEnv") return "env2";
  return MOD_SOURCE_LOOKUP.has(value) ? (value as SynthModSourceId) : "off";
}

export function normalizeModTarget(value: unknown): SynthModDestinationId | "off" {
  return MOD_TARGET_LOOKUP.has(value) ? (value as SynthModDestinationId) : "off";
}

function clampDepth(depth: unknown): number {
  return clampNumber(depth, -1, 1, 0);
}

function copyEntries(entries: readonly unknown[]): SynthModMatrixEntry[] {
  return entries.map((entry) => ({ ...(entry as SynthModMatrixEntry) }));
}

function depthOf(entry: SynthModMatrixEntry): number | undefined {
  return "depth" in entry ? entry.depth : undefined;
}

function isSameMatrix(routes: readonly SynthModRoute[], expected: readonly SynthModMatrixEntry[]): boolean {
  return (
    routes.length === expected.length &&
    routes.every(
      (route, place) =>
        synthModRouteKey(route) === synthModRouteKey(expected[place]) && route.depth === depthOf(expected[place]),
    )
  );
}
