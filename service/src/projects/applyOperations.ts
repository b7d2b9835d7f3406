/*
 * Turns a list of operations into a new snapshot, rows in the database and one event that tells
 * others what changed. The request first passes the access check, the search for an earlier run
 * and the comparison of revisions; only then is it worked out. The writes follow, and the new
 * snapshot is adopted last. Refusals leave as errors with an HTTP status, so the caller's
 * transaction has to surround the whole call.
 */
import { randomUUID } from "node:crypto";
import {
  applyProjectOperations,
  applyProjectOpsRequestSchema,
  materializeGeneratedIds,
  ProjectOpError,
  type ProjectSyncEvent,
  selectById,
} from "@corvane/project-ops";
import type { z } from "zod";
import { keepAssetsNamedIn } from "../files/assetRows.ts";
import { Refusal } from "../http/refusal.ts";
import { JsonText } from "../http/router.ts";
import { type ServiceDatabase, statement } from "../store/openDatabase.ts";
import { visibleProject } from "./projectAccess.ts";
import type { ProjectSnapshots } from "./projectSnapshots.ts";

/**
 * Reaching the limit exactly is already too long, as the check lets pass only what is below it.
 */
const LONGEST_EDIT_MS = 10_000;

export const applyRequestSchema = applyProjectOpsRequestSchema;
/** Without a revision the edit fits whatever is there. */
export type ApplyRequest = Omit<z.infer<typeof applyRequestSchema>, "baseRevision"> & {
  readonly baseRevision?: number;
};

interface AppliedEvent {
  readonly event: JsonText;
  /** The request had been applied before. */
  readonly isRepeated: boolean;
}

/**
 * Works an edit out and writes it, in a transaction of the caller's. The answer can be lost on its way, so whoever sends
 * the same operation id again gets the first event again.
 */
export function applyOperations(
  db: ServiceDatabase,
  snapshots: ProjectSnapshots,
  { userId, projectId, request }: { userId: string; projectId: string; request: ApplyRequest },
): AppliedEvent {
  // Comes before the search for a known event, so that a stored event isn't handed to somebody who
  // doesn't own the project.
  visibleProject(db, userId, projectId);
  // This must precede the check of the revision: a request sent again still names the revision it
  // started from, which its own first run has left behind, and would be refused as a conflict.
  const known = statement<{ event: string }>(
    db,
    "SELECT event FROM events WHERE project_id = ? AND client_op_id = ?",
  ).get(projectId, request.clientOpId);
  if (known) return { event: new JsonText(known.event), isRepeated: true };

  const before = snapshots.get(projectId);
  // An edit based on revision 7 is refused once the project is at 8. The current snapshot goes
  // along with the refusal.
  if (request.baseRevision !== undefined && request.baseRevision !== before.revision) {
    const message = `Revision conflict: the project is at revision ${before.revision}, not ${request.baseRevision}.`;
    throw new Refusal(409, "REVISION_CONFLICT", message, { snapshot: before });
  }

  const occurredAt = new Date().toISOString();
  // The same list is applied and put into the event, so the ids filled in here agree in both.
  const operations = materializeGeneratedIds(request.ops);
  const change = refusingUnfit(() =>
    applyProjectOperations(before, operations, { now: () => occurredAt, beforeEach: untilTooLate() }),
  );
  const { snapshot } = change;
  const event = {
    eventId: randomUUID(),
    projectId,
    revision: snapshot.revision,
    actorId: userId,
    clientOpId: request.clientOpId,
    source: request.source ?? "http",
    occurredAt,
    operations,
    tracks: selectById(snapshot.tracks, change.affectedTrackIds) as ProjectSyncEvent["tracks"],
    clips: selectById(snapshot.clips, change.affectedClipIds) as ProjectSyncEvent["clips"],
    automationLanes: selectById(snapshot.automationLanes, change.affectedAutomationLaneIds),
    deletedClipIds: change.deletedClipIds,
    deletedTrackIds: change.deletedTrackIds,
    deletedAutomationLaneIds: change.deletedAutomationLaneIds,
    ...(change.projectUpdated && { project: snapshot.project as ProjectSyncEvent["project"] }),
  } satisfies ProjectSyncEvent;
  // Written as text once: the table, the answer and a later repeat all give the same characters.
  const text = JSON.stringify(event);
  snapshots.writeChange(before, change);
  const insert = statement(db, "INSERT INTO events (project_id, revision, client_op_id, event) VALUES (?, ?, ?, ?)");
  insert.run(projectId, event.revision, event.clientOpId, text);
  keepAssetsNamedIn(db, projectId, text);
  // Stands after the writes, so that an error in one of them leaves the former snapshot in use.
  snapshots.adopt(snapshot);
  return { event: new JsonText(text), isRepeated: false };
}

/** Everybody waits while an edit is worked out, and one that makes ten thousands of tracks would take hours. */
function untilTooLate(): () => void {
  const start = performance.now();
  // The time is looked at only when this is called, so a single long operation isn't broken off
  // midway.
  return () => {
    if (performance.now() - start < LONGEST_EDIT_MS) return;
    throw new Refusal(413, "EDIT_TOO_LARGE", "The edit changes too much at once.");
  };
}

function refusingUnfit<Result>(apply: () => Result): Result {
  try {
    return apply();
  } catch (error) {
    // Other errors pass through unchanged, among them the 413 that the time check throws from
    // inside apply.
    if (error instanceof ProjectOpError) throw new Refusal(422, error.code, error.message);
    throw error;
  }
}
