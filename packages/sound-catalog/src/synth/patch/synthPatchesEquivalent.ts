import isEqual from "fast-deep-equal";
import { isRecord } from "../../record.ts";
import { type SynthModRoute, synthModRouteKey } from "../model/modRoute.ts";
import { normalizeSynthPatch } from "./normalizeSynthPatch.ts";

/** What rounding may change of a value on its way through an editor or a file. */
export const SYNTH_PATCH_EQUIVALENCE_EPSILON = 0.000001;

/** Whether two patches, in whatever form they are stored, are the same sound. */
export function synthPatchesEquivalent(a: unknown, b: unknown): boolean {
  return isEquivalent(normalizeSynthPatch(a), normalizeSynthPatch(b));
}

function isEquivalent(a: unknown, b: unknown): boolean {
  if (typeof a === "number" && typeof b === "number") return Math.abs(a - b) <= SYNTH_PATCH_EQUIVALENCE_EPSILON;
  if (!isRecord(a) || !isRecord(b)) return a === b;
  return Object.keys({ ...a, ...b }).every((key) => isFieldEquivalent(key, a[key], b[key]));
}

function isFieldEquivalent(key: string, a: unknown, b: unknown): boolean {
  switch (key) {
    // Not heard while the oscillator plays a waveform.
    case "lastSampleSource":
      return true;
    case "sampleRef":
      return isEqual(a, b);
    case "rootMidiNote":
      return a === b;
    case "modMatrix":
      return areRoutesEquivalent(a as SynthModRoute[], b as SynthModRoute[]);
    default:
      return isEquivalent(a, b);
  }
}

/** In any order. */
function areRoutesEquivalent(a: readonly SynthModRoute[], b: readonly SynthModRoute[]): boolean {
  const depths = new Map(b.map((route) => [synthModRouteKey(route), route.depth]));
  return a.length === b.length && a.every((route) => isEquivalent(route.depth, depths.get(synthModRouteKey(route))));
}
