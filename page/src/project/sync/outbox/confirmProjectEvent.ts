/*
 * Passes an accepted edit to the local store and turns whatever comes of it into a status. After a
 * confirmation, rebased work is reported, the open page follows, and the queue entry is marked as
 * synced. Failures are returned too, so that callers can choose between catching up and recording
 * a conflict.
 */
import { confirmNotContiguous, confirmStatusConflict, matchEdgeFailure } from "@corvane/agent";
import { confirmedRevision, type ProjectSyncEvent } from "@corvane/project-ops";
import { errorMessageOf } from "../../../log/logText.ts";
import { getLocalProjectBridge } from "../../core/store/localProjectBridge.ts";
import { getOpQueueStore } from "../../core/store/opQueueStore.ts";
import { adoptSyncedWork } from "./adoptSyncedWork.ts";
import { reportRebasedWork } from "./rebasedWork.ts";

/**
 * After "not_contiguous", `confirmOwnWithCatchUp` catches up and tries once more. With 4 confirmed
 * and 7 arriving, 5 and 6 have to come first.
 */
export type EventConfirmation =
  | { readonly status: "confirmed"; readonly duplicate: boolean; readonly workingProjectionChanged: boolean }
  /** What was sent has been taken back since. */
  | { readonly status: "conflict"; readonly message: string }
  /** Revisions are missing before it. */
  | { readonly status: "not_contiguous"; readonly message: string; readonly confirmed: number; readonly remote: number }
  | { readonly status: "error"; readonly message: string }
  /** There is no store on this device. */
  | { readonly status: "unavailable" };

/** Tells the store that the hosted service has accepted one of this device's edits. */
export async function confirmProjectEvent(event: ProjectSyncEvent): Promise<EventConfirmation> {
  const bridge = getLocalProjectBridge();
  if (!bridge) return { status: "unavailable" };
  const { projectId, clientOpId, operations, source, eventId, actorId, occurredAt } = event;
  try {
    // Stands inside the `try`, so a revision that is refused here becomes a status as well.
    const revision = confirmedRevision(event.revision);
    const reply = await bridge.confirmOperation({
      projectId,
      clientOpId,
      remoteRevision: revision,
      ops: operations,
      source,
      metadata: { eventId, actorId, occurredAt },
    });
    await reportRebasedWork(projectId, reply);
    await adoptSyncedWork(projectId, reply);
    // Comes after the store's confirmation, so a refused edit isn't marked as synced.
    getOpQueueStore().markSynced(clientOpId, revision);
    const { duplicate, workingProjectionChanged } = reply;
    return { status: "confirmed", duplicate, workingProjectionChanged };
  } catch (error) {
    const message = errorMessageOf(error, "The change could not be confirmed");
    if (matchEdgeFailure(confirmStatusConflict, error)) return { status: "conflict", message };
    // A match carries both revisions, which are handed on to the caller.
    const gap = matchEdgeFailure(confirmNotContiguous, error);
    if (gap) return { status: "not_contiguous", message, confirmed: gap.confirmed, remote: gap.remote };
    return { status: "error", message };
  }
}
