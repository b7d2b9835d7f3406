import type { OperationMetadata, ResolvedCommandTally } from "@corvane/agent";
import { isRecord } from "@corvane/sound-catalog";
import { AGENT_REVERT_METADATA_KEY } from "../agent/agentRevertMetadata.ts";

/** Where an entry keeps what its command came to, within its metadata. */
export const RESOLVED_COMMAND_METADATA_KEY = "__resolvedCommand";

/** Undo, redo and a change of meter, which the store has planned itself. */
export function isResolvedCommand(metadata: OperationMetadata | undefined): boolean {
  return metadata?.[RESOLVED_COMMAND_METADATA_KEY] !== undefined;
}

/** What an entry keeps of its command. */
export const commandMetadata = (
  tally: ResolvedCommandTally,
  isUndo: boolean,
  takesBack: readonly string[],
): OperationMetadata => ({
  [RESOLVED_COMMAND_METADATA_KEY]: { ...tally, ...(isUndo && { isUndo }), takesBack },
});

/** The entries that an undo or redo takes back, by their ids. */
export function readTakenBack(metadata: OperationMetadata | undefined): readonly string[] {
  const stored = metadata?.[RESOLVED_COMMAND_METADATA_KEY] ?? metadata?.[AGENT_REVERT_METADATA_KEY];
  return isRecord(stored) && Array.isArray(stored.takesBack) ? stored.takesBack : [];
}

export function isUndo(metadata: OperationMetadata | undefined): boolean {
  const stored = metadata?.[RESOLVED_COMMAND_METADATA_KEY];
  return isRecord(stored) && stored.isUndo === true;
}

/** Whether it is an undo, also of the agent's work. */
export const takesWorkBack = (metadata: OperationMetadata | undefined): boolean =>
  isUndo(metadata) || metadata?.[AGENT_REVERT_METADATA_KEY] !== undefined;

export function readTally(metadata: OperationMetadata | undefined): ResolvedCommandTally {
  const stored = metadata?.[RESOLVED_COMMAND_METADATA_KEY];
  const tally = isRecord(stored) ? stored : {};
  const count = (value: unknown) => (typeof value === "number" ? value : 0);
  return {
    restored: count(tally.restored),
    skipped: count(tally.skipped),
    meterSkipped: count(tally.meterSkipped),
    ...(tally.placesTaken === true && { placesTaken: true }),
    ...(tally.onNewTrack === true && { onNewTrack: true }),
  };
}
