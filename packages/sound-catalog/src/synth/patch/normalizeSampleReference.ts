import { isRecord } from "../../record.ts";
import { normalizeSynthSampleDisplayName } from "../model/sampleDisplayName.ts";
import type { SynthSampleReference } from "../model/sampleReference.ts";

/**
 * A copy that shares nothing with the given reference. Whether it names a sample that exists, or any sample at all, is
 * not judged here: what can't be read now must still be there for whoever can say what is missing.
 */
export function normalizeSynthSampleReference(reference: unknown): SynthSampleReference {
  return copyReference(reference) as SynthSampleReference;
}

function copyReference(reference: unknown): unknown {
  if (!isRecord(reference)) return deepCopy(reference);
  const { kind } = reference;
  if (kind === "projectAsset") return { kind, asset: deepCopy(reference.asset), ...displayNameOf(reference) };
  if (kind !== "embedded") return deepCopy(reference);
  const { contentHash, byteLength, mediaType } = reference;
  return deepCopy({ kind, contentHash, byteLength, mediaType, ...displayNameOf(reference) });
}

function displayNameOf(reference: Record<string, unknown>): { displayName?: string } {
  const displayName = normalizeSynthSampleDisplayName(reference.displayName);
  return displayName === undefined ? {} : { displayName };
}

function deepCopy(value: unknown): unknown {
  return typeof value === "object" && value !== null ? structuredClone(value) : value;
}
