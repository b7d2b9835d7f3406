import type { AgentTurnMutation, MutationRevertStatus } from "@corvane/agent";
import type { NormalizedChange } from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import { type ClipNotePreview, combinedClipPreviews } from "./clipPreviews.ts";
import type { ReceiptMeters } from "./receiptMeters.ts";

/** A whole group as if it had been one mutation. Its receipt reference is the group's key. */
export interface CombinedMutation
  extends Omit<AgentTurnMutation, "action" | "revertsOnlyWith" | "clipPreviews" | "changes"> {
  readonly changes: readonly NormalizedChange[];
  readonly clipPreviews: readonly ClipNotePreview[];
}

export function combineGroupMutations(
  receiptReference: string,
  mutations: readonly AgentTurnMutation[],
  meters: ReceiptMeters,
): CombinedMutation {
  const [first, last] = [mutations[0], mutations.at(-1)];
  return {
    receiptReference,
    ordinal: first?.ordinal ?? 0,
    toolName: first?.toolName ?? "",
    baseWorkingGeneration: first?.baseWorkingGeneration ?? null,
    resultingWorkingGeneration: last?.resultingWorkingGeneration ?? null,
    affectedEntityReferences: [...new Set(mutations.flatMap((each) => each.affectedEntityReferences))],
    changes: combineChanges(mutations.flatMap(({ changes }) => changes)),
    clipPreviews: combinedClipPreviews(mutations, meters),
    revertStatus: combinedRevertStatus(mutations),
  };
}

export function combinedRevertStatus(
  mutations: readonly Pick<AgentTurnMutation, "revertStatus">[],
): MutationRevertStatus {
  const statuses = new Set(mutations.map(({ revertStatus }) => revertStatus));
  if (statuses.has("unsupported")) return "unsupported";
  if (statuses.has("conflict")) return "conflict";
  return statuses.has("available") ? "available" : "reverted";
}

/** One change a path, from what was there first to what is there last. */
function combineChanges(changes: readonly NormalizedChange[]): readonly NormalizedChange[] {
  const entries = new Map<string, NormalizedChange>();
  for (const change of changes) {
    const { path, after } = change;
    const segments = path.split(".");
    const entityPath = segments.slice(0, 2).join(".");
    const entity = path.startsWith("project") ? undefined : entries.get(entityPath);
    if (path === entityPath && !path.startsWith("project")) {
      for (const known of entries.keys()) if (known.startsWith(`${entityPath}.`)) entries.delete(known);
    } else if (entity) {
      entries.set(entityPath, { ...entity, after: withValueAt(entity.after, segments.slice(2), after) });
      continue;
    }
    const known = entries.get(path);
    entries.set(path, withSides(path, known ?? change, change));
  }
  return [...entries.values()];
}

/** A missing side says that the entity wasn't there, so it stays missing. */
const withSides = (path: string, { before }: NormalizedChange, { after }: NormalizedChange): NormalizedChange => ({
  path,
  ...(before !== undefined && { before }),
  ...(after !== undefined && { after }),
});

/** A copy: the change sets that it comes from stay as they are. What isn't a record can't take the value. */
function withValueAt(target: unknown, [key, ...rest]: readonly string[], value: unknown): unknown {
  if (key === undefined) return value;
  if (target !== undefined && !isRecord(target)) return target;
  return { ...target, [key]: withValueAt(target?.[key], rest, value) };
}
