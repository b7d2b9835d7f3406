/*
 * Sorts parameter ids into families that are finer than the spec's category: ids under "master."
 * form a family of their own, and instrument ids are split by device. An id needs a spec before
 * its prefix counts.
 */
import type { DeviceKind } from "./paramSpec.ts";
import { getParamSpecById } from "./paramSpecAllowlist.ts";

export type ParamSpecFamily = "master" | "mixer" | "effect" | "midi" | `instrument.${DeviceKind}`;

const INSTRUMENT_FAMILIES = ["instrument.sampler", "instrument.drums", "instrument.synth"] as const;

export function paramSpecFamilyForTargetId(targetId: string): ParamSpecFamily | undefined {
  const spec = getParamSpecById(targetId);
  if (!spec) return undefined;
  // Comes before the category, which would otherwise decide the family of these ids.
  if (targetId.startsWith("master.")) return "master";
  if (spec.category !== "instrument") return spec.category;
  // The added dot makes the device's name match whole: "instrument.synthesis.x" isn't taken for
  // "instrument.synth".
  return INSTRUMENT_FAMILIES.find((family) => targetId.startsWith(`${family}.`));
}

/** Each family once, in the order in which the ids first name it. */
export function paramSpecFamiliesForTargetIds(targetIds: readonly string[]): ParamSpecFamily[] {
  const families = new Set<ParamSpecFamily>();
  for (const targetId of targetIds) {
    const family = paramSpecFamilyForTargetId(targetId);
    if (!family) throw new Error(`paramSpecFamiliesForTargetIds: unknown targetId ${targetId}`);
    families.add(family);
  }
  return [...families];
}
