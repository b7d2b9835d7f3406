import type { Fields } from "../fields.ts";
import { isRecord } from "../record.ts";
import { combineSynthModMatrixUpdates } from "../synth/model/modMatrix.ts";
import { isVersionedSynthPatch } from "../synth/patch/synthPatchGuards.ts";
import { combineFirstRemovals, firstRemovals } from "./firstRemovals.ts";
import { mergeSynthPatchField } from "./mergeTrackSynthPatch.ts";
import type { TrackInstrumentSourceUpdate } from "./trackInstrumentSource.ts";

/** One update that does what the first and then the second would. */
export function combineTrackInstrumentSourceUpdates(
  first: TrackInstrumentSourceUpdate,
  second: TrackInstrumentSourceUpdate,
): TrackInstrumentSourceUpdate {
  const kept = { ...first, ...firstRemovals(second) };
  const { synthPatch, drumPads } = second;
  // Laid over a whole patch as it stands, the removal of a route would be read as a route.
  const changesWholePatch = isVersionedSynthPatch(kept.synthPatch) && synthPatch && !isVersionedSynthPatch(synthPatch);
  return {
    ...combineRecords(kept as Fields, second as Fields),
    ...(changesWholePatch && { synthPatch: mergeSynthPatchField(kept.synthPatch, synthPatch) }),
    ...(kept.drumPads && drumPads && { drumPads: { ...kept.drumPads, ...drumPads } }),
    ...combineFirstRemovals(kept, second),
  };
}

/** The second record laid over the first at every depth. */
export function combineRecords(first: Fields, second: Fields): Record<string, unknown> {
  const combined = { ...first };
  for (const [key, value] of Object.entries(second)) {
    // The records come from outside, and setting this key would change what the result inherits.
    if (key !== "__proto__") combined[key] = combineValues(key, combined[key], value);
  }
  return combined;
}

// Half of one sample and half of another is none.
const WHOLE_FIELDS: ReadonlySet<string> = new Set(["samplerSample", "sampleRef", "lastSampleSource"]);

function combineValues(key: string, first: unknown, second: unknown): unknown {
  if (key === "modMatrix" && Array.isArray(first) && Array.isArray(second)) {
    return combineSynthModMatrixUpdates(first, second);
  }
  if (!isRecord(first) || !isRecord(second) || WHOLE_FIELDS.has(key) || isVersionedSynthPatch(second)) return second;
  if (key === "source" && second.mode === "synth") {
    // A sample that is still named would switch the oscillator back to it.
    const { sampleRef, ...settings } = first;
    return { ...settings, ...second };
  }
  return combineRecords(first, second);
}
