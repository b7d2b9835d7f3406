/*
 * Checks which sections an update switches on for routes that become audible, and what is reported
 * and mended for a route already in a patch. The first two tests share `sweep`, which depends on
 * two sections: LFO 2 as its source and the filter through its target. Both are off in the default
 * patch, and the expected results rest on that.
 */
import { expect, test } from "vitest";
import type { SynthModRoute } from "./modRoute.ts";
import {
  routeDependencyFixUpdate,
  routeDependencyIssues,
  withModRouteDependenciesEnabled,
} from "./modRouteDependencies.ts";
import { DEFAULT_SYNTH_PATCH } from "./synthPatch.ts";

const sweep: SynthModRoute = { source: "lfo2", target: "filterCutoff", depth: 0.3 };

test("a new route switches on what it needs, unless the update decides that itself", () => {
  expect(withModRouteDependenciesEnabled(DEFAULT_SYNTH_PATCH, { filter: { q: 2 }, modMatrix: [sweep] })).toEqual({
    filter: { q: 2, enabled: true },
    lfo2: { enabled: true },
    modMatrix: [sweep],
  });
  // A base of null has no routes and nothing switched on, so the filter is added, while the
  // update's own `enabled: false` for LFO 2 stands.
  expect(withModRouteDependenciesEnabled(null, { lfo2: { enabled: false }, modMatrix: [sweep] })).toEqual({
    filter: { enabled: true },
    lfo2: { enabled: false },
    modMatrix: [sweep],
  });
  const filterOn = { ...DEFAULT_SYNTH_PATCH, filter: { ...DEFAULT_SYNTH_PATCH.filter, enabled: true } };
  expect(withModRouteDependenciesEnabled(filterOn, { modMatrix: [sweep] })).not.toHaveProperty("filter");
});

test("only a route that was silent before counts as new", () => {
  const update = { modMatrix: [sweep] };
  const withRoute = (depth: number) => ({ ...DEFAULT_SYNTH_PATCH, modMatrix: [{ ...sweep, depth }] });
  // Going from -1 to 0.3 only changes a route that was already heard, so nothing is added; going
  // from 0 to 0.3 makes it new.
  expect(withModRouteDependenciesEnabled(withRoute(-1), update)).toEqual(update);
  expect(withModRouteDependenciesEnabled(withRoute(0), update)).toHaveProperty("lfo2.enabled", true);
  const silent = { modMatrix: [{ ...sweep, depth: 0 }] };
  expect(withModRouteDependenciesEnabled(DEFAULT_SYNTH_PATCH, silent)).toEqual(silent);
});

test("a route that can't be heard says why, and the fix settles it in one update", () => {
  const { lfo1, lfo2, filter } = DEFAULT_SYNTH_PATCH;
  // LFO 2 is on here, so both issues come from the target's side, LFO 1.
  const patch = { lfo1: { ...lfo1, rateMode: "sync" as const }, lfo2: { ...lfo2, enabled: true }, filter };
  const route: SynthModRoute = { source: "lfo2", target: "lfo1Rate", depth: 0.5 };
  const issues = routeDependencyIssues(patch, route);
  expect(issues).toEqual([
    { dependency: "lfo1", message: "LFO 1 is off", action: "Switch on" },
    { dependency: "lfo1Sync", message: "LFO 1 is tempo-synced", action: "Switch to free rate" },
  ]);
  expect(routeDependencyFixUpdate(issues.map(({ dependency }) => dependency))).toEqual({
    lfo1: { enabled: true, rateMode: "free" },
  });
  expect(routeDependencyIssues(patch, { ...route, depth: 0 })).toEqual([]);
});
