import { errorMessage } from "@corvane/sound-catalog";
import { compareGuardedEntities } from "./guards.ts";
import { partsWithoutMissingTargets, remotelyDeletedTargetKinds } from "./missingTargets.ts";
import type { ProjectOperation } from "./operationForms.ts";
import { locallyCreatedIds, type OperationTargetKind } from "./operationTargets.ts";
import type { EngineProjectSnapshot } from "./records.ts";
import { applyWithFreeNames } from "./takenNames.ts";
import { valuesEqual } from "./valueEqual.ts";

/** A batch that waits to be sent. */
interface RebasedEntry {
  readonly ops: readonly ProjectOperation[];
}

export interface RebaseOptions<Entry extends RebasedEntry> {
  /** Whether the versions that the entry expects have to match, or stand for whatever versions there are. */
  readonly policyOf: (entry: Entry) => "strict" | "latest";
  /** The entry's operations as they are to be applied to a project that others have changed since they were made. */
  readonly carryOver?: (
    snapshot: EngineProjectSnapshot,
    entry: Entry,
    policy: "strict" | "latest",
  ) => readonly ProjectOperation[];
  /** Fails when the entry doesn't apply. */
  readonly apply: (
    snapshot: EngineProjectSnapshot,
    entry: Entry,
    policy: "strict" | "latest",
  ) => { readonly snapshot: EngineProjectSnapshot; readonly appliedOps: readonly ProjectOperation[] };
  /** Whether an entry may go when another device has deleted what it changes. */
  readonly canDrop: (entry: Entry) => boolean;
  /** Whether what an operation of the entry deletes was to go for itself, whatever becomes of the others. */
  readonly deletesAnyway?: (entry: Entry, op: ProjectOperation) => boolean;
  /** Of the entries that wait for the user to settle a conflict. */
  readonly conflictedOps?: readonly ProjectOperation[];
  readonly storedWorking?: EngineProjectSnapshot;
  /** To be given when the new snapshot came as a whole: its versions then don't tell what has changed. */
  readonly previousConfirmed?: EngineProjectSnapshot;
}

export interface RebaseOutcome<Entry> {
  /** Entries that hold other operations now: with other expected versions, or with a number after a name. */
  readonly rewritten: readonly { readonly entry: Entry; readonly ops: readonly ProjectOperation[] }[];
  /** Entries whose targets are gone. One that still has others is rewritten too, and goes on with those. */
  readonly dropped: readonly { readonly entry: Entry; readonly entityKinds: readonly OperationTargetKind[] }[];
  /** The entry at which it ended, since others changed what that one expects to be unchanged. */
  readonly conflict?: StoppedEntry<Entry>;
  /** The entry at which it ended, since that one doesn't apply any more. */
  readonly halt?: StoppedEntry<Entry>;
}

interface StoppedEntry<Entry> {
  /** With its operations as they were to be applied. */
  readonly entry: Entry;
  readonly reason: string;
}

export const RENUMBERED_ENTITY_CHANGED = "An entity guarded by a pending edit changed in the cloud snapshot";

/** Carries waiting entries over to a new confirmed snapshot, as far as that goes. */
export function rebasePendingEntries<Entry extends RebasedEntry>(
  confirmed: EngineProjectSnapshot,
  entries: readonly Entry[],
  options: RebaseOptions<Entry>,
): RebaseOutcome<Entry> {
  const { policyOf, carryOver, apply, canDrop, deletesAnyway, conflictedOps = [], storedWorking } = options;
  const rewritten: { entry: Entry; ops: readonly ProjectOperation[] }[] = [];
  const dropped: { entry: Entry; entityKinds: readonly OperationTargetKind[] }[] = [];
  const applied: (readonly ProjectOperation[])[] = [];
  let snapshot = confirmed;

  for (const entry of entries) {
    const mode = guardMode(entry, confirmed, options);
    if (mode === "conflict") return { rewritten, dropped, conflict: { entry, reason: RENUMBERED_ENTITY_CHANGED } };
    let carried = entry;
    try {
      if (carryOver) carried = { ...entry, ops: carryOver(snapshot, entry, mode) };
    } catch (error) {
      return { rewritten, dropped, halt: { entry, reason: errorMessage(error) } };
    }
    let attempt = tryEntry(snapshot, carried, mode, apply);
    if ("reason" in attempt) {
      // What only a later entry creates was there when this one was made: its deletion was undone here, and others have
      // deleted it as well.
      const ownOps = [...applied.flat(), ...carried.ops, ...conflictedOps];
      const facts = { confirmed, createdIds: locallyCreatedIds(ownOps), storedWorking };
      // Not by the mode: an entry that insisted on its versions is never given up without asking.
      const entityKinds = policyOf(entry) === "latest" ? remotelyDeletedTargetKinds(snapshot, carried.ops, facts) : [];
      if (entityKinds.length === 0 || !canDrop(entry)) {
        return { rewritten, dropped, halt: { entry: carried, reason: attempt.reason } };
      }
      dropped.push({ entry, entityKinds });
      // A drag of ten clips goes on with nine.
      const goesAnyway = (op: ProjectOperation) => deletesAnyway?.(entry, op) ?? false;
      for (const ops of partsWithoutMissingTargets(snapshot, carried.ops, goesAnyway)) {
        attempt = tryEntry(snapshot, { ...carried, ops }, mode, apply);
        if (!("reason" in attempt)) break;
      }
    }
    if ("reason" in attempt) continue;
    const { appliedOps } = attempt;
    applied.push(appliedOps);
    if (!valuesEqual(appliedOps, mode === "latest" ? entry.ops : carried.ops))
      rewritten.push({ entry, ops: appliedOps });
    snapshot = attempt.snapshot;
  }
  return { rewritten, dropped };
}

/** Answers why, if the entry doesn't apply. */
function tryEntry<Entry extends RebasedEntry>(
  snapshot: EngineProjectSnapshot,
  entry: Entry,
  mode: "strict" | "latest",
  apply: RebaseOptions<Entry>["apply"],
): ReturnType<typeof apply> | { readonly reason: string } {
  try {
    return applyWithFreeNames(snapshot, entry.ops, (reached, ops) => apply(reached, { ...entry, ops }, mode));
  } catch (error) {
    return { reason: errorMessage(error) };
  }
}

export function guardMode<Entry extends RebasedEntry>(
  entry: Entry,
  confirmed: EngineProjectSnapshot,
  { policyOf, previousConfirmed }: Pick<RebaseOptions<Entry>, "policyOf" | "previousConfirmed">,
): "strict" | "latest" | "conflict" {
  if (policyOf(entry) === "latest") return "latest";
  if (!previousConfirmed) return "strict";
  const comparison = compareGuardedEntities(previousConfirmed, confirmed, entry.ops);
  return ({ absent: "strict", equal: "latest", changed: "conflict" } as const)[comparison];
}
