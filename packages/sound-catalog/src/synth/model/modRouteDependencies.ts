/*
 * Works out what a modulation route needs in order to be heard and builds the updates that provide
 * it. `routeDependencies` and `routeFreeRateDependencies` find the needs from the route's two
 * ends. `withModRouteDependenciesEnabled` uses the first of them to extend an update before it is
 * applied. For a route already in a patch, `routeDependencyIssues` reports what is missing, and
 * the names it reports can be handed to `routeDependencyFixUpdate`.
 */
import { synthModDestination } from "./modDestinations.ts";
import type { SynthModRequirement } from "./modDestinationTable.ts";
import { applySynthModMatrixUpdate } from "./modMatrix.ts";
import { isSynthModRoutePair, type SynthModRoute, type SynthModSlot, synthModRouteKey } from "./modRoute.ts";
import type { SynthPatch } from "./synthPatch.ts";
import type { SynthPatchUpdate } from "./synthPatchUpdate.ts";

/** Octaves of filter cutoff that a depth of 1 covers. */
export const MOD_CUTOFF_OCTAVES = 10;

/** What a route may lack to be heard: a section that is off, or an LFO that runs free. */
type SynthModDependency = SynthModRequirement | "lfo1Sync" | "lfo2Sync";

interface SynthModDependencyIssue {
  readonly dependency: SynthModDependency;
  readonly message: string;
  readonly action: string;
}

export const ROUTE_DEPENDENCY_MESSAGES: Readonly<Record<SynthModDependency, string>> = Object.freeze({
  lfo1: "LFO 1 is off",
  lfo2: "LFO 2 is off",
  filter: "Filter is bypassed",
  lfo1Sync: "LFO 1 is tempo-synced",
  lfo2Sync: "LFO 2 is tempo-synced",
});

export const ROUTE_DEPENDENCY_ACTIONS: Readonly<Record<SynthModDependency, string>> = Object.freeze({
  lfo1: "Switch on",
  lfo2: "Switch on",
  filter: "Switch on",
  lfo1Sync: "Switch to free rate",
  lfo2Sync: "Switch to free rate",
});

type Sections = Pick<SynthPatch, SynthModRequirement>;

/** The update, with everything switched on that its new routes need to be heard, unless it says otherwise itself. */
export function withModRouteDependenciesEnabled(
  base: SynthPatchUpdate | null | undefined,
  updates: SynthPatchUpdate,
): SynthPatchUpdate {
  if (!updates.modMatrix) return updates;
  // The base is itself an update, so its matrix may be a slot list or contain removals; applying
  // it to an empty matrix leaves plain routes with one entry for each pair.
  const before = applySynthModMatrixUpdate([], base?.modMatrix ?? []);
  const heard = new Set(before.filter(routeIsActive).map(synthModRouteKey));
  // The update is applied to the earlier routes before comparing, so keyed entries and whole slot
  // lists are treated alike. A pair counts as created when its depth goes from 0 to 0.3, but not
  // from -1 to 0.3.
  const created = applySynthModMatrixUpdate(before, updates.modMatrix).filter(
    (route) => routeIsActive(route) && !heard.has(synthModRouteKey(route)),
  );
  const resolved: { -readonly [Key in keyof SynthPatchUpdate]: SynthPatchUpdate[Key] } = { ...updates };
  for (const section of new Set(created.flatMap(routeDependencies))) {
    // Any `enabled` in the update wins, even false. A base that doesn't mention the section counts
    // as off, so the section is switched on.
    if (updates[section]?.enabled !== undefined || base?.[section]?.enabled === true) continue;
    // Spreading the update's section first keeps its other settings: `{ q: 2 }` becomes `{ q: 2,
    // enabled: true }`. The new object leaves the caller's update unchanged.
    resolved[section] = { ...updates[section], enabled: true };
  }
  return resolved;
}

/** Why a route of this patch can't be heard, each with what would help. */
export function routeDependencyIssues(
  patch: Sections,
  route: SynthModSlot | null | undefined,
): SynthModDependencyIssue[] {
  if (!routeIsActive(route)) return [];
  const missing: SynthModDependency[] = routeDependencies(route).filter((section) => !patch[section].enabled);
  const synced = routeFreeRateDependencies(patch, route);
  // Added last and independently of the switch, so an LFO that is both off and synced yields two
  // issues, the switch first.
  if (synced) missing.push(synced);
  return missing.map((dependency) => ({
    dependency,
    message: ROUTE_DEPENDENCY_MESSAGES[dependency],
    action: ROUTE_DEPENDENCY_ACTIONS[dependency],
  }));
}

export function routeDependencyFixUpdate(dependencies: readonly SynthModDependency[]): SynthPatchUpdate {
  const update: { -readonly [Section in SynthModRequirement]?: SynthPatchUpdate[Section] } = {};
  for (const dependency of dependencies) {
    // Each branch spreads what earlier dependencies set for the section; without that, `lfo1Sync`
    // after `lfo1` would lose `enabled: true`.
    if (dependency === "lfo1Sync") update.lfo1 = { ...update.lfo1, rateMode: "free" };
    else if (dependency === "lfo2Sync") update.lfo2 = { ...update.lfo2, rateMode: "free" };
    else update[dependency] = { ...update[dependency], enabled: true };
  }
  return update;
}

export function routeDependencies(route: Pick<SynthModSlot, "source" | "target">): SynthModRequirement[] {
  // A set, because an LFO that modulates its own rate names the same section as source and as
  // target.
  const sections = new Set<SynthModRequirement>();
  if (route.source === "lfo1" || route.source === "lfo2") sections.add(route.source);
  const required = synthModDestination(route.target)?.requires;
  if (required) sections.add(required);
  return [...sections];
}

export function routeFreeRateDependencies(
  patch: Sections,
  route: Pick<SynthModSlot, "target">,
): "lfo1Sync" | "lfo2Sync" | undefined {
  const destination = synthModDestination(route.target);
  if (!destination?.requiresFreeRate) return undefined;
  // The LFO checked is the one whose rate is modulated, not the one that is the source: LFO 2 on
  // `lfo1Rate` looks at LFO 1's rate mode.
  if (destination.requires === "lfo1" && patch.lfo1.rateMode === "sync") return "lfo1Sync";
  if (destination.requires === "lfo2" && patch.lfo2.rateMode === "sync") return "lfo2Sync";
  return undefined;
}

export function routeIsActive(route: SynthModSlot | null | undefined): route is SynthModRoute {
  return !!route && isSynthModRoutePair(route) && typeof route.depth === "number" && route.depth !== 0;
}
