import type { ProjectSyncEvent } from "@corvane/project-ops";
import type { OpQueueEntry } from "../../core/store/opQueueEntry.ts";
import { applyRemoteProjectEvents } from "../outbox/applyRemoteProjectEvents.ts";
import { hasConflictedEntries } from "../outbox/cloudOutbox.ts";
import { confirmProjectEvent, type EventConfirmation } from "../outbox/confirmProjectEvent.ts";
import type { RealtimeRejection } from "../realtime/realtimeMessages.ts";
import { catchUpFromConfirmed } from "./catchUp.ts";
import { handleReplayConflict, recordConflict, reportLostCloudCopy, resumeAfterResolvedConflict } from "./conflicts.ts";
import { isCloudCopyBack, isKnownAsNewer, isLocalCopyNewer, LOCAL_COPY_IS_NEWER } from "./newerLocalCopy.ts";
import { localConfirmedRevision, type ProjectSync } from "./projectSync.ts";
import { blockProjectSync, isGeneratedIdsRefusal, isProjectSyncBlocked } from "./syncBlock.ts";

/** Takes in what the live connection tells, whether it is an edit of this device or of another. */
export async function takeRealtimeEvent(sync: ProjectSync, event: ProjectSyncEvent): Promise<void> {
  // Without what the service has lost, it would make a project that no device has had. The next connection looks again.
  if (await isKnownAsNewer(sync, event.projectId)) return;
  if (await consumeOwnRealtimeEvent(sync, event)) return;
  const confirmed = await localConfirmedRevision(event.projectId);
  if (confirmed !== null && event.revision <= confirmed) return;
  if (event.revision === (confirmed ?? 0) + 1) await applyLiveRemoteProjectEvent(sync, event);
  // What came before it was lost with an earlier connection.
  else await catchUpFromConfirmed(sync, event.projectId);
}

/** A connection begins with how far the service is: what happened before it is asked for. */
export async function followCloudRevision(sync: ProjectSync, projectId: string, revision: number): Promise<void> {
  const confirmed = await localConfirmedRevision(projectId);
  if (confirmed === null) return;
  if (revision >= confirmed && (await isKnownAsNewer(sync, projectId)) && (await isCloudCopyBack(sync, projectId))) {
    await resumeAfterResolvedConflict(sync, projectId);
  }
  const isInConflict = (await hasConflictedEntries(projectId)) || (await sync.store.getConflictContext(projectId));
  if (isInConflict) return;
  // At the same revision, too: others may have got there after the service had lost what this device has.
  if (revision >= confirmed) await catchUpFromConfirmed(sync, projectId);
  // Mostly only this message is old.
  else if (await isLocalCopyNewer(projectId)) await reportLostCloudCopy(sync, projectId, LOCAL_COPY_IS_NEWER);
}

async function applyLiveRemoteProjectEvent(sync: ProjectSync, event: ProjectSyncEvent): Promise<void> {
  const { projectId } = event;
  if (await isProjectSyncBlocked(sync, projectId)) return;
  await sync.worker.untilOthersMayChange(projectId);
  try {
    const outcome = await applyRemoteProjectEvents(projectId, [event]);
    if (outcome.status === "replay_conflict") await handleReplayConflict(sync, projectId, outcome.replayConflict);
  } catch (error) {
    if (!isGeneratedIdsRefusal(error)) throw error;
    await blockProjectSync(sync, projectId, error);
  }
}

/** Whether the event was an edit of this device. Its own answer may come later, or never. */
async function consumeOwnRealtimeEvent(sync: ProjectSync, event: ProjectSyncEvent): Promise<boolean> {
  const { projectId, clientOpId } = event;
  const entry = await sync.store.getEntry(clientOpId);
  if (entry?.projectId !== projectId) return false;
  if (entry.state === "synced") return true;
  const confirmation = await confirmOwnWithCatchUp(sync, event);
  if (confirmation.status === "unavailable") return false;
  const isGivenUp = entry.state === "dead" || entry.state === "conflict";
  if (confirmation.status === "confirmed") {
    sync.resolveEntry(clientOpId, "synced", event);
    if (isGivenUp) await resumeAfterResolvedConflict(sync, projectId);
    return true;
  }

  const reason = confirmation.message;
  if (!isGivenUp) {
    await sync.store.markConflict(clientOpId, reason);
    sync.worker.pauseProject(projectId);
    await recordConflict(sync, { projectId, clientOpId, snapshot: null, reason });
  }
  if (isGeneratedIdsRefusal(reason)) await blockProjectSync(sync, projectId, reason);
  sync.resolveEntry(clientOpId, entry.state === "dead" ? "dead" : "conflict");
  return true;
}

async function confirmOwnWithCatchUp(sync: ProjectSync, event: ProjectSyncEvent): Promise<EventConfirmation> {
  const confirmation = await confirmProjectEvent(event);
  if (confirmation.status !== "not_contiguous") return confirmation;
  await catchUpFromConfirmed(sync, event.projectId);
  return confirmProjectEvent(event);
}

const WAITING_STATES: readonly OpQueueEntry["state"][] = ["syncing", "pending", "retrying"];

/** The service has refused an edit over the live connection. */
export async function takeRealtimeReject(sync: ProjectSync, rejection: RealtimeRejection): Promise<void> {
  const { projectId, clientOpId, reason, snapshot } = rejection;
  const entry = await sync.store.getEntry(clientOpId);
  if (entry && WAITING_STATES.includes(entry.state)) {
    await sync.store.markConflict(clientOpId, reason);
    sync.resolveEntry(clientOpId, "conflict");
  }
  sync.worker.pauseProject(projectId);
  await recordConflict(sync, { projectId, clientOpId, snapshot, reason });
}
