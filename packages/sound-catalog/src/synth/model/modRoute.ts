import { SYNTH_MOD_DESTINATION_IDS, type SynthModDestinationId } from "./modDestinationTable.ts";

export const SYNTH_MOD_SOURCE_IDS = [
  "lfo1",
  "lfo2",
  "env2",
  "env3",
  "ampEnv",
  "velocity",
  "keytrack",
  "modWheel",
  "pitchBend",
] as const;

export type SynthModSourceId = (typeof SYNTH_MOD_SOURCE_IDS)[number];

/** One modulation: a patch holds at most one route for each pair of source and target. */
export interface SynthModRoute {
  readonly source: SynthModSourceId;
  readonly target: SynthModDestinationId;
  /** From -1 to 1. */
  readonly depth: number;
}

export interface SynthModRouteRemoval {
  readonly source: SynthModSourceId;
  readonly target: SynthModDestinationId;
  readonly remove: true;
}

export type SynthModRouteUpdate = SynthModRoute | SynthModRouteRemoval;

/** An entry of the older matrix, where either end may be off and a pair may stand more than once. */
export interface SynthModSlot {
  readonly source: SynthModSourceId | "off";
  readonly target: SynthModDestinationId | "off";
  readonly depth: number;
}

export const MOD_SOURCE_LOOKUP: ReadonlySet<unknown> = new Set(["off", ...SYNTH_MOD_SOURCE_IDS]);
export const MOD_TARGET_LOOKUP: ReadonlySet<unknown> = new Set(["off", ...SYNTH_MOD_DESTINATION_IDS]);

export const SYNTH_MOD_ROUTE_CAPACITY = (MOD_SOURCE_LOOKUP.size - 1) * (MOD_TARGET_LOOKUP.size - 1);

export const DEFAULT_MOD_MATRIX: readonly SynthModRoute[] = Object.freeze([]);

export function isSynthModRoutePair<R extends { readonly source: unknown; readonly target: unknown }>(
  route: R,
): route is R & Pick<SynthModRoute, "source" | "target"> {
  return (
    route.source !== "off" &&
    route.target !== "off" &&
    MOD_SOURCE_LOOKUP.has(route.source) &&
    MOD_TARGET_LOOKUP.has(route.target)
  );
}

export function synthModRouteKey(route: Pick<SynthModSlot, "source" | "target">): string {
  return `${route.source}:${route.target}`;
}
