import {
  isSynthModRoutePair,
  MOD_SOURCE_LOOKUP,
  MOD_TARGET_LOOKUP,
  SYNTH_MOD_ROUTE_CAPACITY,
  type SynthModRoute,
  type SynthModSlot,
  synthModRouteKey,
} from "../model/modRoute.ts";
import { hasOnlyKeys, isFiniteNumberInRange } from "./strictRecord.ts";

/** The matrix of a current patch: every route has both ends, and no pair stands twice. */
export function isSynthModMatrix(value: unknown): value is SynthModRoute[] {
  if (!isLegacySynthModMatrix(value)) return false;
  return value.every(isSynthModRoutePair) && new Set(value.map(synthModRouteKey)).size === value.length;
}

/** The slots of an older patch. */
export function isLegacySynthModMatrix(value: unknown): value is SynthModSlot[] {
  return Array.isArray(value) && value.length <= SYNTH_MOD_ROUTE_CAPACITY && value.every(isSynthModRouting);
}

export function isSynthModRouting(value: unknown): value is SynthModSlot {
  return (
    hasOnlyKeys(value, ["source", "target", "depth"]) &&
    MOD_SOURCE_LOOKUP.has(value.source) &&
    MOD_TARGET_LOOKUP.has(value.target) &&
    isFiniteNumberInRange(value.depth, -1, 1)
  );
}
