import { fieldsOf } from "../../fields.ts";
import { legacySampleReference } from "./normalizeOscillatorSource.ts";

/**
 * The samples that a stored patch names by an old id and that nothing answers to any more. Asks the document as it was
 * stored: normalising turns such ids into references.
 */
export function unknownSynthOscillatorSampleIds(patch: unknown): string[] {
  const { oscA, oscB } = fieldsOf(patch);
  const ids = new Set<string>();
  for (const oscillator of [oscA, oscB]) {
    const source = fieldsOf(fieldsOf(oscillator).source);
    const reference = source.mode === "sample" ? legacySampleReference(source.sampleId) : undefined;
    if (reference?.kind === "unavailableLegacy") ids.add(reference.legacySampleId);
  }
  return [...ids];
}
