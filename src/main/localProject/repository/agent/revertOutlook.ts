import { type AgentTurnMutation, isRevertible, type MutationRevertStatus } from "@corvane/agent";
import { type EngineProjectSnapshot, operationRefusal } from "@corvane/project-ops";
import {
  findReceiptsUndoneByTrackDelete,
  hasNothingToTakeBack,
  type RevertibleReceipt,
  stageReceiptInverse,
} from "./stagedInverse.ts";
import { type LoggedReceipt, type NotesInTurn, type UndoneReceipt, withoutUndone } from "./withoutUndone.ts";

type RevertOutlook = Pick<AgentTurnMutation, "revertStatus" | "revertsOnlyWith">;

/**
 * Whether each of a turn's changes could be taken back now, those after it first. By reference; the changes are given with
 * the newest first, and what was taken back already of all turns, in the order in which it was.
 */
export function judgeReverts(
  recorded: readonly LoggedReceipt[],
  currentSnapshot: EngineProjectSnapshot,
  alreadyUndone: readonly UndoneReceipt[],
  now: number,
  notes: NotesInTurn,
): ReadonlyMap<string, RevertOutlook> {
  const reverted = new Set(alreadyUndone.map(({ reference }) => reference));
  const changes = recorded.map(withoutUndone(alreadyUndone, currentSnapshot, [], notes).change);
  for (const [index, { reference, inverse }] of changes.entries()) {
    // Its work went with what it was done to.
    if (hasNothingToTakeBack(inverse) && !hasNothingToTakeBack(recorded[index]!.inverse)) reverted.add(reference);
  }
  const undone = findReceiptsUndoneByTrackDelete(changes);
  const companions = new Map<string, readonly string[]>();
  const outlooks = new Map<string, RevertOutlook>();
  let snapshot = currentSnapshot;
  for (const change of changes) {
    const { reference } = change;
    const creators = undone.get(reference) ?? [];
    let revertStatus = statusBefore(change, creators, reverted);
    if (revertStatus === "available") {
      if (creators.length > 0) companions.set(reference, creators);
      for (const creator of creators) companions.set(creator, [...(companions.get(creator) ?? []), reference]);
      const staged = tryInverse(snapshot, change, now);
      if (staged) snapshot = staged;
      else revertStatus = "conflict";
    }
    const revertsOnlyWith = companions.get(reference);
    outlooks.set(reference, { revertStatus, ...(revertsOnlyWith && { revertsOnlyWith }) });
  }
  return outlooks;
}

/** As far as it can be told without trying. */
function statusBefore(
  { reference, inverse }: RevertibleReceipt,
  creators: readonly string[],
  reverted: ReadonlySet<string>,
): MutationRevertStatus {
  if (reverted.has(reference)) return "reverted";
  if (isRevertible(inverse)) return "available";
  const gone = creators.filter((creator) => reverted.has(creator));
  if (creators.length > 0 && gone.length === creators.length) return "reverted";
  return creators.length > 0 && gone.length === 0 ? "available" : "unsupported";
}

function tryInverse(
  snapshot: EngineProjectSnapshot,
  change: RevertibleReceipt,
  now: number,
): EngineProjectSnapshot | null {
  try {
    const staged = stageReceiptInverse(snapshot, change, "guarded", now);
    return staged.status === "staged" ? staged.snapshot : null;
  } catch (error) {
    if (operationRefusal(error)) return null;
    throw error;
  }
}
