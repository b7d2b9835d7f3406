import { diffSynthModMatrix, isRecord, SYNTH_CONTINUOUS_PATHS } from "@corvane/sound-catalog";
import { valuesEqual } from "../valueEqual.ts";

type Fields = Readonly<Record<string, unknown>>;

/** The synthesizer's parameters that can be set by path, as paths within its patch. */
export const SYNTH_CONTINUOUS_RELATIVE_PATHS: readonly string[] = SYNTH_CONTINUOUS_PATHS.map((path) =>
  path.slice("instrument.synth.".length),
);
const CONTINUOUS_PATHS = new Set(SYNTH_CONTINUOUS_RELATIVE_PATHS);

/** Half of one sample and half of another is none. */
const WHOLE_FIELDS = new Set(["sampleRef", "lastSampleSource"]);

/**
 * What of `to` differs, without the numbers that are set by path. What only `from` has doesn't show: a patch can't be
 * told to forget it.
 */
export function diffRecords(from: unknown, to: unknown, pathPrefix = ""): unknown {
  if (valuesEqual(from, to)) return undefined;
  if (!isRecord(to)) return to;
  const before: Fields = isRecord(from) ? from : {};
  const members = Object.entries(to).flatMap(([key, value]) => {
    const path = pathPrefix ? `${pathPrefix}.${key}` : key;
    const difference = diffMember(before[key], value, key, path);
    return difference === undefined ? [] : [[key, difference] as const];
  });
  return members.length > 0 ? Object.fromEntries(members) : undefined;
}

function diffMember(from: unknown, to: unknown, key: string, path: string): unknown {
  if (CONTINUOUS_PATHS.has(path) && typeof to === "number") return undefined;
  if (valuesEqual(from, to)) return undefined;
  if (WHOLE_FIELDS.has(key)) return to;
  if (path === "modMatrix" && Array.isArray(to)) return diffSynthModMatrix(Array.isArray(from) ? from : [], to);
  if (!isRecord(from) && !isRecord(to)) return to;

  const difference = diffRecords(from, to, path);
  const isSource = path === "oscA.source" || path === "oscB.source";
  // Without its mode, a change to a source would be read in whichever mode the oscillator is by then.
  if (
    isSource &&
    isRecord(difference) &&
    difference.mode === undefined &&
    isRecord(to) &&
    typeof to.mode === "string"
  ) {
    return { ...difference, mode: to.mode };
  }
  return difference;
}
