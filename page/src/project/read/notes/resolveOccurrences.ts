import type { NoteOccurrence, ScriptRevision } from "../projectedNote.ts";
import { type LostReason, OccurrenceResolver } from "./occurrenceResolver.ts";
import type { NoteAddress } from "./scriptRevision.ts";

type StaleReason = "entity-changed" | LostReason;

type OccurrenceResolution =
  | { readonly ok: true; readonly line: number }
  | { readonly ok: false; readonly reason: StaleReason; readonly occurrence: NoteOccurrence };

/** Why an edit is refused as a whole: the notes that it is about can't all be found again. */
export interface StaleOccurrences {
  readonly kind: "stale-occurrence";
  readonly reason: StaleReason;
  readonly unresolved: readonly NoteOccurrence[];
}

/** Where the notes stand in the text as it is by now. */
export function resolveOccurrences(
  addresses: readonly NoteAddress[],
  current: ScriptRevision,
): readonly OccurrenceResolution[] {
  // Each revision is compared once, since that takes a while with long texts. Null: its text is the current one.
  const resolvers = new Map<ScriptRevision, OccurrenceResolver | null>([[current, null]]);
  return addresses.map(({ revision, occurrence }) => {
    if (revision.entityId !== current.entityId) return { ok: false, reason: "entity-changed", occurrence };
    let resolver = resolvers.get(revision);
    if (resolver === undefined) {
      resolver = revision.source === current.source ? null : new OccurrenceResolver(revision, current);
      resolvers.set(revision, resolver);
    }
    if (!resolver) return { ok: true, line: occurrence.line };
    const found = resolver.resolve(occurrence);
    return typeof found === "number" ? { ok: true, line: found } : { ok: false, reason: found, occurrence };
  });
}

const REASONS: readonly StaleReason[] = ["entity-changed", "occurrence-missing", "ambiguous"];

export function resolveOccurrenceLines(
  addresses: readonly NoteAddress[],
  current: ScriptRevision,
): { readonly ok: true; readonly lines: readonly number[] } | { readonly ok: false; readonly stale: StaleOccurrences } {
  const resolutions = resolveOccurrences(addresses, current);
  const failures = resolutions.filter((resolution) => !resolution.ok);
  const reason = REASONS.find((each) => failures.some((failure) => failure.reason === each));
  if (reason) {
    const unresolved = failures.map(({ occurrence }) => occurrence);
    return { ok: false, stale: { kind: "stale-occurrence", reason, unresolved } };
  }
  return { ok: true, lines: resolutions.flatMap((resolution) => (resolution.ok ? [resolution.line] : [])) };
}
