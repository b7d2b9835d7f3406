/*
 * Works out the time signature before and after each mutation by walking backwards from the
 * present one. A mutation's own clip previews are asked first, then its recorded changes; where
 * both are silent, the meter carried over from the newer mutation holds. The result is keyed by
 * receipt reference.
 */
import type { AgentMutationTurn } from "@corvane/agent";
import { normalizeTimeSignature } from "@corvane/midi-shared";
import type { NormalizedChange } from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";

/** The time signature on either side of a change. */
export interface MeterChange {
  readonly before?: string;
  readonly after?: string;
}

/** By receipt reference: the meters in which the notes of that mutation were written. */
export type ReceiptMeters = ReadonlyMap<string, Required<MeterChange>>;

/** Goes back from the project's present meter, through the turns with the newest first. */
export function resolveReceiptMeters(turns: readonly AgentMutationTurn[], liveMeter?: string | null): ReceiptMeters {
  const meters = new Map<string, Required<MeterChange>>();
  let meter = normalizeTimeSignature(liveMeter);
  // Mutations are reversed within each turn, so that the walk runs backwards throughout; the
  // carried meter depends on that order.
  for (const { receiptReference, clipPreviews, changes } of turns.flatMap(({ mutations }) => mutations.toReversed())) {
    const change = mutationTimeSignatureChange(changes);
    const after = clipPreviews.find((clip) => clip.afterTimeSignature)?.afterTimeSignature ?? change?.after ?? meter;
    const before = clipPreviews.find((clip) => clip.beforeTimeSignature)?.beforeTimeSignature ?? change?.before;
    // What held before this mutation is what the next older one left behind. If the newest went
    // from 4/4 to 3/4, an older one without information gets 4/4 on both sides.
    meter = before ?? after;
    meters.set(receiptReference, { before: meter, after });
  }
  return meters;
}

export function mutationTimeSignatureChange(changes: readonly NormalizedChange[]): MeterChange | null {
  for (const { path, before, after } of changes) {
    if (path === "project.timeSignature") {
      return { before: timeSignatureValue(before), after: timeSignatureValue(after) };
    }
    if (path !== "project") continue;
    const [was, is] = [before, after].map((value) =>
      isRecord(value) ? timeSignatureValue(value.timeSignature) : undefined,
    );
    // A project change that names no signature is passed over, and the search goes on.
    if (was || is) return { before: was, after: is };
  }
  return null;
}

function timeSignatureValue(value: unknown): string | undefined {
  // Null counts as a value and is normalized; undefined means unknown and lets the caller fall
  // back.
  if (value === null) return normalizeTimeSignature(value);
  return typeof value === "string" ? value.trim() || undefined : undefined;
}
