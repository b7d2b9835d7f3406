/*
 * Takes a project from a studio into the service, guided by one row per attempt in publications.
 * Preparing creates a staging project, finalizing writes the snapshot and makes the project
 * visible, and cancelling removes the staging project once no other attempt needs it. Each step
 * checks the owner first and then lets the attempt's stored state decide. A step that was already
 * done is answered again with `idempotent: true`.
 */
import {
  automationLaneWireSchema,
  clipRecordWireSchema,
  type EngineProjectSnapshot,
  projectMetadataRecordWireSchema,
  trackRecordWireSchema,
  uuidSchema,
} from "@corvane/project-ops";
import { z } from "zod";
import { findAsset, keepAssetsNamedIn } from "../files/assetRows.ts";
import { Refusal } from "../http/refusal.ts";
import { type ServiceDatabase, statement } from "../store/openDatabase.ts";
import { FIRST_REVISION, insertProject } from "./createProject.ts";
import { findProject, recordOf } from "./projectAccess.ts";
import type { ProjectSnapshots } from "./projectSnapshots.ts";

// A studio publishes a project in steps: it prepares an attempt, uploads the sounds, and hands over the snapshot. Every
// step can come again, since its answer may have been lost.

interface AttemptRow {
  /**
   * A blocked or cancelled attempt can be prepared again. A finalized one stays so: preparing only
   * describes it, and cancelling is refused.
   */
  readonly state: "prepared" | "blocked" | "finalized" | "cancelled";
  readonly blocking_reason: string | null;
  readonly finalized_revision: number | null;
}

export interface Attempt {
  readonly userId: string;
  readonly projectId: string;
  readonly attemptId: string;
}

const attemptId = z.string().min(1).max(128);

export const attemptSchema = z.object({ attemptId });
export const preparationSchema = z.object({
  attemptId,
  name: z.string().optional(),
  description: z.string().nullish(),
});
/**
 * The snapshot's own revision is required here, but finalizePublication replaces it with
 * FIRST_REVISION.
 */
export const finalizationSchema = z.object({
  attemptId,
  clientOpId: z.string(),
  snapshot: z.object({
    projectId: uuidSchema,
    revision: z.number(),
    project: projectMetadataRecordWireSchema,
    tracks: z.array(trackRecordWireSchema),
    clips: z.array(clipRecordWireSchema),
    automationLanes: z.array(automationLaneWireSchema).optional(),
  }),
  requiredAssetIds: z.array(z.string()),
});

// By another device, which may have gone on with it since.
const ALREADY_PUBLISHED = "This project is published already. Duplicate it, and publish the copy.";

export function preparePublication(
  db: ServiceDatabase,
  attempt: Attempt,
  { name = "", description = null }: z.infer<typeof preparationSchema>,
): object {
  const { userId, projectId } = attempt;
  checkOwner(db, attempt);
  const known = findAttempt(db, attempt);
  // A prepared or finalized attempt is described as it stands. Only an unknown, blocked or
  // cancelled one goes on to be written.
  if (known && known.state !== "cancelled" && known.state !== "blocked") {
    return { idempotent: true, ...describeAttempt(db, attempt) };
  }
  // The staging project and the attempt are written together, so neither is left without the other
  // if a statement fails. A second attempt finds the staging project and uses it too.
  db.transaction(() => {
    const project = findProject(db, projectId);
    if (!project) insertProject(db, userId, "staging", { id: projectId, name, description, revision: 0 });
    // `project` was read before the insert, so for a new project it is undefined and the attempt
    // becomes prepared.
    const isPublished = project?.visibility === "visible";
    writeAttempt(db, attempt, isPublished ? "blocked" : "prepared", isPublished ? ALREADY_PUBLISHED : null);
  })();
  return { idempotent: false, ...describeAttempt(db, attempt) };
}

export function publicationStatus(db: ServiceDatabase, attempt: Attempt): object {
  checkOwner(db, attempt);
  const project = findProject(db, attempt.projectId);
  return { ...describeAttempt(db, attempt), ...(project && { projectName: recordOf(project).name }) };
}

export function finalizePublication(
  db: ServiceDatabase,
  snapshots: ProjectSnapshots,
  attempt: Attempt,
  { snapshot: given, requiredAssetIds }: z.infer<typeof finalizationSchema>,
): object {
  const { projectId } = attempt;
  checkOwner(db, attempt);
  const known = findAttempt(db, attempt);
  // This has to come before the checks below. After a success the project is visible, so a
  // repeated request would otherwise be told that it is published already.
  if (known?.state === "finalized") return finalized(db, attempt, true);

  if (given.projectId !== projectId) throw blocked("The snapshot belongs to another project.");
  // Two attempts can be prepared for one project. Once the first is finalized, the other still
  // says prepared, and only this check keeps it from overwriting the published project.
  if (findProject(db, projectId)?.visibility === "visible") throw blocked(ALREADY_PUBLISHED);
  if (known?.state !== "prepared") throw blocked("This attempt to publish has ended. Please publish again.");
  // An asset without a row counts as missing just like one whose row has no upload time.
  const missing = requiredAssetIds.filter((id) => !findAsset(db, projectId, id)?.uploaded_at);
  if (missing.length > 0) {
    throw blocked(`${missing.length} ${missing.length === 1 ? "sound hasn't" : "sounds haven't"} been uploaded yet.`);
  }

  const revision = FIRST_REVISION;
  // The id and revision are set here, so the project record agrees with the attempt and with the
  // snapshot around it, whatever the studio sent.
  const snapshot: EngineProjectSnapshot = {
    ...given,
    revision,
    project: { ...given.project, id: projectId, revision },
  };
  // Contents, visibility and attempt change together, so a failure leaves the project in staging
  // and the attempt prepared, ready for another try.
  db.transaction(() => {
    snapshots.writeWhole(snapshot);
    statement(db, "UPDATE projects SET visibility = 'visible' WHERE id = ?").run(projectId);
    writeAttempt(db, attempt, "finalized", null, revision);
    // The text includes the required ids, so an asset that the snapshot itself doesn't mention is
    // named too.
    keepAssetsNamedIn(db, projectId, JSON.stringify([snapshot, requiredAssetIds]));
  })();
  // Only after the commit: adopted earlier, a snapshot would stay in memory even if the
  // transaction were rolled back.
  snapshots.adopt(snapshot);
  return finalized(db, attempt, false);
}

/** The files that came already stay for a while: a next attempt needn't send them again. */
export function cancelPublication(db: ServiceDatabase, attempt: Attempt): object {
  const { projectId, attemptId } = attempt;
  checkOwner(db, attempt);
  const known = findAttempt(db, attempt);
  if (known?.state === "finalized") {
    throw new Refusal(409, "publication_finalized", "The project has been published and can't be taken back.");
  }
  // True for an unknown, blocked or cancelled attempt. The row is written all the same, so an
  // attempt cancelled before it was ever prepared is on record as cancelled.
  const idempotent = known?.state !== "prepared";
  const stagingProjectRemoved = db.transaction(() => {
    // Written before the query below, which would otherwise count this very attempt among the
    // prepared ones and keep the staging project.
    writeAttempt(db, attempt, "cancelled", null);
    const others = statement(db, "SELECT 1 FROM publications WHERE project_id = ? AND state = 'prepared'").get(
      projectId,
    );
    if (others) return false;
    // The condition on visibility spares a published project, for which `changes` is 0 and the
    // answer says that nothing was removed.
    return statement(db, "DELETE FROM projects WHERE id = ? AND visibility = 'staging'").run(projectId).changes > 0;
  })();
  const visibility = findProject(db, projectId)?.visibility ?? null;
  return { idempotent, projectId, attemptId, state: "cancelled", visibility, stagingProjectRemoved };
}

/**
 * A project that doesn't exist passes, since the first preparation comes before there is one.
 */
function checkOwner(db: ServiceDatabase, { userId, projectId }: Attempt): void {
  const project = findProject(db, projectId);
  if (project && project.user_id !== userId) {
    throw new Refusal(403, "PROJECT_FORBIDDEN", "This project belongs to another account.");
  }
}

const findAttempt = (db: ServiceDatabase, { userId, projectId, attemptId }: Attempt): AttemptRow | undefined =>
  statement<AttemptRow>(db, "SELECT * FROM publications WHERE project_id = ? AND attempt_id = ? AND user_id = ?").get(
    projectId,
    attemptId,
    userId,
  );

/**
 * Replaces the whole row, so a reason or revision from an earlier state goes unless it is given
 * again. The values follow the order of the table's columns.
 */
function writeAttempt(
  db: ServiceDatabase,
  { userId, projectId, attemptId }: Attempt,
  state: AttemptRow["state"],
  blockingReason: string | null,
  finalizedRevision: number | null = null,
): void {
  statement(db, "INSERT OR REPLACE INTO publications VALUES (?, ?, ?, ?, ?, ?)").run(
    projectId,
    attemptId,
    userId,
    state,
    blockingReason,
    finalizedRevision,
  );
}

/**
 * An unknown attempt is described as not_found rather than refused, so a studio can ask about one
 * that never arrived.
 */
function describeAttempt(db: ServiceDatabase, attempt: Attempt): object {
  const { projectId, attemptId } = attempt;
  const known = findAttempt(db, attempt);
  return {
    projectId,
    attemptId,
    state: known?.state ?? "not_found",
    visibility: findProject(db, projectId)?.visibility ?? "staging",
    blockingReason: known?.blocking_reason ?? null,
    finalizedRevision: known?.finalized_revision ?? null,
  };
}

/**
 * The revision comes from the attempt, not the project: a late repeat still hears the one that was
 * published, even if the project was edited since.
 */
function finalized(db: ServiceDatabase, attempt: Attempt, idempotent: boolean): object {
  const { projectId, attemptId } = attempt;
  const project = findProject(db, projectId);
  return {
    idempotent,
    projectId,
    attemptId,
    state: "finalized",
    visibility: "visible",
    revision: findAttempt(db, attempt)?.finalized_revision,
    ...(project && { projectName: recordOf(project).name }),
  };
}

const blocked = (blockingReason: string): Refusal =>
  new Refusal(409, "PUBLICATION_BLOCKED", blockingReason, { blockingReason });
