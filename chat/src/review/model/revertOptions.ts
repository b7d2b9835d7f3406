import type { AgentMutationTurn, AgentTurnMutation, RevertedEntity } from "@corvane/agent";
import type { ChangeGroup } from "./changeGroups.ts";

/** The newest first, which is the order in which they are taken back. */
export const revertibleReceiptReferences = (mutations: readonly AgentTurnMutation[]): readonly string[] =>
  mutations
    .toReversed()
    .filter(({ revertStatus }) => revertStatus === "available" || revertStatus === "conflict")
    .map(({ receiptReference }) => receiptReference);

/** Some of the given mutations can be taken back only along with one that isn't among them. */
export function needsTurnUndo(mutations: readonly AgentTurnMutation[]): boolean {
  const given = new Set(mutations.map(({ receiptReference }) => receiptReference));
  return mutations.some(
    ({ revertStatus, revertsOnlyWith = [] }) =>
      revertStatus !== "reverted" && revertsOnlyWith.some((receipt) => !given.has(receipt)),
  );
}

export const turnRevertReferences = (turns: readonly AgentMutationTurn[]): readonly string[] =>
  turns.flatMap(({ mutations }) => revertibleReceiptReferences(mutations));

export const hasUnrevertableMutation = (turns: readonly Pick<AgentMutationTurn, "mutations">[]): boolean =>
  turns.some(({ mutations }) => mutations.some(({ revertStatus }) => revertStatus === "unsupported"));

export const isTurnUndone = ({ mutations }: Pick<AgentMutationTurn, "mutations">): boolean =>
  mutations.length > 0 && mutations.every(({ revertStatus }) => revertStatus === "reverted");

/** What the group had changed, and somebody has deleted since: it stays deleted when the group is reverted. */
export function deletedOfGroup(
  { trackIds, mutations }: Pick<ChangeGroup, "trackIds" | "mutations">,
  { deletedSince = [] }: Pick<AgentMutationTurn, "deletedSince">,
): readonly RevertedEntity[] {
  const changed = mutations.flatMap(({ changes }) => changes.map(({ path }) => path.split(".")[1]));
  const ids = new Set<string | undefined>([...trackIds, ...changed]);
  return deletedSince.filter(({ entityId }) => ids.has(entityId));
}

/** Counted from the oldest turn, which is 1. */
export function turnNumber(turns: readonly AgentMutationTurn[], assistantMessageId: string): number {
  const index = turns.findIndex((turn) => turn.assistantMessageId === assistantMessageId);
  return turns.length - Math.max(0, index);
}
