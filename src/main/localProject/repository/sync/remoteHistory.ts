import { type CatalogLifecycle, editsTakenBackBy, type LocalProjectOperation } from "@corvane/agent";
import type { ConfirmedRevision, EngineProjectSnapshot, ProjectOperation } from "@corvane/project-ops";
import { readTakenBack } from "../edits/resolvedCommandTally.ts";
import { isLocalFirstLifecycle, projectLifecycleTx } from "../projects/projectLifecycle.ts";
import { applyOpsToSnapshot, pinSnapshotRevision, ReplayGeneratedIdError } from "../replay.ts";
import { inTransaction } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { emptyHistory, withEdit } from "./clipHistory.ts";
import { blockProjectSync } from "./conflictContext.ts";
import { withNotesEdit } from "./notesHistory.ts";

// What a confirmation and a catch-up have in common: both take the hosted service's history in, revision by revision.

/** A revision is missing between what is known here and what was offered: whoever skipped it would lose edits. */
export class ConfirmNotContiguousError extends Error {
  override readonly name = "ConfirmNotContiguousError";
  readonly confirmed: number;
  readonly remote: number;

  constructor(confirmed: number, remote: number) {
    super(`Remote revision ${remote} is not contiguous after confirmed revision ${confirmed}`);
    this.confirmed = confirmed;
    this.remote = remote;
  }
}

/** This device has all there is of the project, so no service can have a history of it. */
export class LocalFirstRemoteHistoryError extends Error {
  override readonly name = "LocalFirstRemoteHistoryError";
  readonly lifecycle: CatalogLifecycle;

  constructor(projectId: string, lifecycle: CatalogLifecycle) {
    super(`Project "${projectId}" is ${lifecycle}; remote history applies only after publication cutover`);
    this.lifecycle = lifecycle;
  }
}

/**
 * Takes in history as a whole or not at all. History that can't be replayed on this device blocks the project's sync; that
 * is written once everything else has been undone, or it would be undone too.
 */
export function takeInRemoteHistory<Result>(store: LocalProjectStore, projectId: string, body: () => Result): Result {
  try {
    return inTransaction(store, () => {
      const lifecycle = projectLifecycleTx(store, projectId);
      if (lifecycle && isLocalFirstLifecycle(lifecycle)) throw new LocalFirstRemoteHistoryError(projectId, lifecycle);
      return body();
    });
  } catch (error) {
    if (error instanceof ReplayGeneratedIdError) blockProjectSync(store, projectId, Date.now());
    throw error;
  }
}

export function assertContiguous(confirmed: ConfirmedRevision, remote: ConfirmedRevision): void {
  if (remote !== confirmed + 1) throw new ConfirmNotContiguousError(confirmed, remote);
}

interface AcceptedOps {
  readonly revision: ConfirmedRevision;
  readonly ops: readonly ProjectOperation[];
  readonly occurredAt: number;
}

/**
 * The service has accepted the operations, so no version that they expect can stand against them. It need not repeat those
 * that it was sent: the given entry, if this device made one, has them.
 */
export function applyAcceptedOps(
  snapshot: EngineProjectSnapshot,
  { revision, ops, occurredAt }: AcceptedOps,
  own: LocalProjectOperation | null,
): EngineProjectSnapshot {
  const accepted = ops.length > 0 ? ops : (own?.ops ?? []);
  if (accepted.length === 0) return pinSnapshotRevision(snapshot, revision);
  const applied = applyOpsToSnapshot(snapshot, accepted, own?.operationTime ?? occurredAt, "latest");
  return pinSnapshotRevision(applied.snapshot, revision);
}

/** For the undo of what others have changed as well. Kept for as long as there is one, which ends with the studio, too. */
export function rememberEdit(
  store: LocalProjectStore,
  sides: readonly [EngineProjectSnapshot, EngineProjectSnapshot],
  ops: readonly ProjectOperation[],
  own: LocalProjectOperation | null,
  clientOpId: string,
): void {
  const [before, { projectId, revision }] = sides;
  const { confirmedNotes, clipHistories } = store;
  const known = [...(confirmedNotes.get(projectId) ?? []), ...(clipHistories.get(projectId)?.edits ?? [])];
  const taken = {
    id: own?.id ?? clientOpId,
    revision,
    isOwn: own !== null,
    takesBack: own
      ? readTakenBack(own.metadata)
      : editsTakenBackBy(
          clientOpId,
          known.map(({ id }) => id),
        ),
  };
  // It comes a second time when it couldn't be taken in before.
  const isEarlier = (edit: { readonly revision?: number }) => edit.revision! < revision;
  const notes = confirmedNotes.get(projectId)?.filter(isEarlier) ?? [];
  confirmedNotes.set(projectId, withNotesEdit(notes, sides, ops, taken));
  const clips = clipHistories.get(projectId) ?? emptyHistory(before);
  clipHistories.set(projectId, withEdit({ ...clips, edits: clips.edits.filter(isEarlier) }, sides, ops, taken));
}
