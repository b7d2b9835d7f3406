import type { ConflictContext, RemoteCatchUpOperation } from "@corvane/agent";
import { buildEngineProjectSnapshot, confirmedRevision, type ProjectSyncEvent } from "@corvane/project-ops";
import { requireLocalProjectBridge } from "../../core/store/localProjectBridge.ts";
import { adoptSyncedWork } from "./adoptSyncedWork.ts";
import { reportRebasedWork } from "./rebasedWork.ts";

export type RemoteEventsOutcome = {
  /** Edits of this device that were among the events. */
  readonly confirmedClientOpIds: readonly string[];
} & (
  | { readonly status: "applied" }
  /** The service has lost what this device has had from it, and others have gone on without. */
  | { readonly status: "other_history" }
  /** The events are taken in, but an edit that waits doesn't fit them: the user goes on seeing the project as it was. */
  | { readonly status: "replay_conflict"; readonly replayConflict: ConflictContext }
);

/**
 * Gives the store what the hosted service has accepted, in the order of the revisions. By the latest
 * one that it has already (`known`), it sees whether that is still the same history.
 */
export async function applyRemoteProjectEvents(
  projectId: string,
  events: readonly ProjectSyncEvent[],
  known?: ProjectSyncEvent,
): Promise<RemoteEventsOutcome> {
  const reply = await requireLocalProjectBridge().applyRemoteCatchUp({
    projectId,
    operations: events.map(toCatchUpOperation),
    ...(known && { known: { revision: confirmedRevision(known.revision), clientOpId: known.clientOpId } }),
  });
  const { confirmedClientOpIds = [], replayConflict, isOtherHistory } = reply;
  if (isOtherHistory) return { status: "other_history", confirmedClientOpIds };
  await reportRebasedWork(projectId, reply);
  if (replayConflict) return { status: "replay_conflict", replayConflict, confirmedClientOpIds };
  await adoptSyncedWork(projectId, reply);
  return { status: "applied", confirmedClientOpIds };
}

export function toCatchUpOperation(event: ProjectSyncEvent): RemoteCatchUpOperation {
  const { clientOpId, operations, source, eventId, actorId, occurredAt } = event;
  return {
    revision: confirmedRevision(event.revision),
    clientOpId,
    ops: operations,
    source,
    metadata: { eventId, actorId, occurredAt },
    occurredAt: Date.parse(occurredAt),
    ...(isWholeProject(event) && { entityBootstrapSnapshot: buildEngineProjectSnapshot(event, event.project) }),
  };
}

/** An event without operations stands for a project that came about in another way than by edits. */
const isWholeProject = ({ operations, tracks, clips, project }: ProjectSyncEvent): boolean =>
  operations.length === 0 && (tracks.length > 0 || clips.length > 0 || project !== undefined);
