/*
 * Writes the modulation sources and targets out as one compact text, taken from the id lists so
 * that it follows them. Targets are grouped by prefix, then prefixes with the same suffixes are
 * merged.
 */
import { SYNTH_MOD_DESTINATION_IDS, type SynthModDestinationId } from "./modDestinationTable.ts";
import { SYNTH_MOD_SOURCE_IDS } from "./modRoute.ts";

export const SYNTH_MOD_TARGET_PREFIXES = ["oscA", "oscB", "filter", "amp", "env2", "env3", "lfo1", "lfo2"] as const;

/** What the agent reads about modulation, in as few words as name every source and target. */
export function synthModMatrixSummary(): string {
  return (
    `modMatrix sources: ${SYNTH_MOD_SOURCE_IDS.join(", ")}. ` +
    `Targets, as prefix+suffix: ${summarizeSynthModTargets()}. ` +
    "Depth ±1 spans the target's full range. " +
    "Envelope, LFO fade and sample start targets are set when a note starts."
  );
}

/** `"oscA|oscB+Level|Pitch; pan"` stands for oscALevel, oscAPitch, oscBLevel, oscBPitch and pan. */
export function summarizeSynthModTargets(): string {
  const idsByPrefix = Map.groupBy(SYNTH_MOD_DESTINATION_IDS, prefixOf);
  const ungrouped = idsByPrefix.get(undefined) ?? [];
  // Has to go before the sections are built, or the ids without a prefix would be listed a second
  // time under an empty one.
  idsByPrefix.delete(undefined);
  const sections = Array.from(idsByPrefix, ([prefix = "", ids]) => ({
    prefix,
    suffixes: ids.map((id) => id.slice(prefix.length)).join("|"),
  }));
  // Prefixes merge only when their suffixes also come in the same order, since the joined strings
  // are compared.
  const groups = Array.from(
    Map.groupBy(sections, ({ suffixes }) => suffixes),
    ([suffixes, alike]) => `${alike.map(({ prefix }) => prefix).join("|")}+${suffixes}`,
  );
  return [...groups, ...ungrouped].join("; ");
}

function prefixOf(id: SynthModDestinationId): string | undefined {
  // The capital after the prefix marks a word boundary: `ampLevel` would belong to `amp`,
  // `amplitude` would not.
  return SYNTH_MOD_TARGET_PREFIXES.find((prefix) => id.startsWith(prefix) && /[A-Z]/.test(id.charAt(prefix.length)));
}
