/*
 * Answers the HTTP requests about projects: creating, listing, changing and deleting them, editing
 * their content, and publishing them in attempts. Handlers check the input and the user's access,
 * then leave the work to the modules beside them. Changes of settings go through the same apply as
 * edits of the music, so they get a revision and an event, whereas the layout is written straight
 * to its column.
 */
import { randomUUID } from "node:crypto";
import { apiContracts } from "@corvane/api-contracts";
import { projectOperationSchema } from "@corvane/project-ops";
import { z } from "zod";
import type { SignedIn } from "../accounts/sessions.ts";
import type { ForUsers, SignedInAsk } from "../accounts/signedIn.ts";
import { createChat } from "../chats/chatRows.ts";
import type { StoredFiles } from "../files/storedFiles.ts";
import { removeProjectFiles } from "../files/unusedFiles.ts";
import { checked, MIB, readJson } from "../http/requestBody.ts";
import { contractRoute, JsonText, type Route } from "../http/router.ts";
import { type ServiceDatabase, statement } from "../store/openDatabase.ts";
import { applyRequestSchema } from "./applyOperations.ts";
import { createProject } from "./createProject.ts";
import type { EditedProjects } from "./editedProjects.ts";
import { ownProject, type ProjectRow, recordOf, visibleProject } from "./projectAccess.ts";
import {
  type Attempt,
  attemptSchema,
  cancelPublication,
  finalizationSchema,
  finalizePublication,
  preparationSchema,
  preparePublication,
  publicationStatus,
} from "./publication.ts";

const MAX_EDIT_BYTES = 16 * MIB;
/** A whole project in one request. */
const MAX_SNAPSHOT_BYTES = 128 * MIB;
/**
 * Serves both as the largest page that can be asked for and as the page one gets without asking.
 */
const MAX_LISTED_EVENTS = 1000;

const OK = { ok: true };
/**
 * The name may be missing or null; the handlers turn null into undefined, which createProject
 * expects.
 */
const nameSchema = z.object({ name: z.string().max(256).nullish() });
const layoutSchema = z.record(z.string(), z.unknown());
/**
 * Values of a query arrive as text, hence the coercion: "50" becomes 50, while 0 or 1001 is
 * refused as a limit.
 */
const pageSchema = z.object({
  fromRevision: z.coerce.number().int().min(0).default(0),
  limit: z.coerce.number().int().min(1).max(MAX_LISTED_EVENTS).default(MAX_LISTED_EVENTS),
});

export function projectRoutes(
  db: ServiceDatabase,
  projects: EditedProjects,
  files: StoredFiles,
  forUsers: ForUsers,
  onDeleted: (projectId: string, deletedBy: SignedIn) => void,
): Route[] {
  const routes = apiContracts.projects;
  const { prepare, status, finalize, cancel } = apiContracts.publication;

  // User and project come from the session and the path, so that a request body can name nothing
  // but the attempt.
  const attemptOf = ({ userId, params }: SignedInAsk, attemptId: string): Attempt => ({
    userId,
    projectId: params.projectId,
    attemptId,
  });

  /** Settings of the project are edits like any others: whoever works on it gets to know them. */
  async function changeProject({ userId, params }: SignedInAsk, updates: object): Promise<void> {
    // The updates come from the client unchecked, and the schema of the operations decides here
    // what is valid. With a fresh operation id and no base revision, the edit is neither taken for
    // a repeat nor refused as a conflict.
    const operation = { type: "project.update", updates };
    const ops = [checked(projectOperationSchema, operation)];
    await projects.apply(userId, params.projectId, { clientOpId: randomUUID(), ops });
  }

  return [
    contractRoute(
      routes.create,
      forUsers(async ({ request, userId }) => {
        const { id, name } = createProject(db, userId, (await readJson(request, nameSchema)).name ?? undefined);
        return { id, name };
      }),
    ),
    contractRoute(
      routes.bootstrap,
      forUsers(async ({ request, userId }) => {
        const { name: wanted } = await readJson(request, nameSchema);
        // If the chat can't be created, the project isn't either. The body is read before, since
        // the function of a transaction runs without waiting.
        return db.transaction(() => {
          const { id, name } = createProject(db, userId, wanted ?? undefined);
          return { project: { id, name }, chat: createChat(db, userId, { projectId: id, title: "New Chat" }) };
        })();
      }),
    ),
    contractRoute(
      routes.list,
      forUsers(({ userId }) => ({ projects: listProjects(db, userId) })),
    ),
    contractRoute(
      routes.get,
      forUsers(({ userId, params }) => {
        // Asks for ownership alone, so that the owner can also fetch a project in staging and see
        // that from its visibility.
        const project = ownProject(db, userId, params.projectId);
        // The time inside the record is left out in favour of the column's, which is returned as
        // updated_at.
        const { updatedAt: _, ...record } = recordOf(project);
        return {
          ...record,
          userId,
          visibility: project.visibility,
          updated_at: new Date(project.updated_at).toISOString(),
          layout: JSON.parse(project.layout),
        };
      }),
    ),
    contractRoute(
      routes.update,
      forUsers(async (ask) => {
        // The loose object keeps keys it doesn't know, so everything but the layout ends up in the
        // updates.
        const { layout, ...updates } = await readJson(ask.request, z.looseObject({ layout: layoutSchema.optional() }));
        // Needed although apply checks access itself: a request with nothing but a layout never
        // gets there.
        const project = ownProject(db, ask.userId, ask.params.projectId);
        // The edit goes first: if it is refused, the layout stays as it was too.
        if (Object.keys(updates).length > 0) await changeProject(ask, updates);
        if (layout) mergeLayout(db, project.id, layout);
        return OK;
      }),
    ),
    contractRoute(
      routes.remove,
      forUsers(async ({ userId, sessionId, params }) => {
        const { id } = ownProject(db, userId, params.projectId);
        // Chats, publications and the project go together or not at all.
        db.transaction(() => {
          for (const table of ["chats", "publications"]) {
            statement(db, `DELETE FROM ${table} WHERE project_id = ?`).run(id);
          }
          statement(db, "DELETE FROM projects WHERE id = ?").run(id);
        })();
        // From here on the rows are gone. The cached snapshot is dropped before others are told,
        // and the files come last, as removing them takes waiting.
        projects.snapshots.forget(id);
        onDeleted(id, { userId, sessionId });
        await removeProjectFiles(db, files, id);
        return OK;
      }),
    ),
    contractRoute(
      routes.snapshot,
      forUsers(({ userId, params }) => projects.snapshotFor(userId, params.projectId)),
    ),
    contractRoute(
      routes.applyOps,
      forUsers(async ({ request, userId, params }) =>
        projects.apply(userId, params.projectId, await readJson(request, applyRequestSchema, MAX_EDIT_BYTES)),
      ),
    ),
    contractRoute(
      routes.listOps,
      forUsers(({ userId, params, query }) => {
        // The query below knows no users, so access has to be settled first.
        visibleProject(db, userId, params.projectId);
        const { fromRevision, limit } = checked(pageSchema, Object.fromEntries(query));
        // The given revision is itself excluded: from 5 with a limit of 2 come the events after 5,
        // at most two, and the last one's revision starts the next page.
        const events = statement<{ event: string }>(
          db,
          "SELECT event FROM events WHERE project_id = ? AND revision > ? ORDER BY revision LIMIT ?",
        ).all(params.projectId, fromRevision, limit);
        // The events are stored as JSON, so joining them with commas makes a valid array without
        // parsing each one. Without events it is an empty array.
        return new JsonText(`{"events":[${events.map(({ event }) => event).join(",")}]}`);
      }),
    ),

    contractRoute(
      prepare,
      forUsers(async (ask) => {
        const preparation = await readJson(ask.request, preparationSchema);
        return preparePublication(db, attemptOf(ask, preparation.attemptId), preparation);
      }),
    ),
    contractRoute(
      status,
      forUsers((ask) => {
        // The status is asked for without a body, so the attempt is named in the query.
        const { attemptId } = checked(attemptSchema, Object.fromEntries(ask.query));
        return publicationStatus(db, attemptOf(ask, attemptId));
      }),
    ),
    contractRoute(
      finalize,
      forUsers(async (ask) => {
        // The body holds a whole project and needs the larger limit.
        const finalization = await readJson(ask.request, finalizationSchema, MAX_SNAPSHOT_BYTES);
        return finalizePublication(db, projects.snapshots, attemptOf(ask, finalization.attemptId), finalization);
      }),
    ),
    contractRoute(
      cancel,
      forUsers(async (ask) => {
        const { attemptId } = await readJson(ask.request, attemptSchema);
        return cancelPublication(db, attemptOf(ask, attemptId));
      }),
    ),
  ];
}

/**
 * Gives the visible projects of a user, the last changed first, with counts taken in the same
 * query.
 */
function listProjects(db: ServiceDatabase, userId: string): object[] {
  const rows = statement<ProjectRow & { trackCount: number; chatCount: number; chatsUpdatedAt: number | null }>(
    db,
    `SELECT *,
       (SELECT count(*) FROM entities WHERE project_id = projects.id AND kind = 'track') AS trackCount,
       (SELECT count(*) FROM chats WHERE project_id = projects.id) AS chatCount,
       (SELECT max(updated_at) FROM chats WHERE project_id = projects.id) AS chatsUpdatedAt
     FROM projects WHERE user_id = ? AND visibility = 'visible' ORDER BY updated_at DESC`,
  ).all(userId);
  // The counted columns are split off, so that the rest is a plain project row for recordOf. The
  // time from the column replaces the one in the record. Without chats, max yields null, and null
  // is passed on instead of a date.
  return rows.map(({ trackCount, chatCount, chatsUpdatedAt, ...project }) => ({
    ...recordOf(project),
    updatedAt: new Date(project.updated_at).toISOString(),
    trackCount,
    chatCount,
    chatsUpdatedAt: chatsUpdatedAt && new Date(chatsUpdatedAt).toISOString(),
  }));
}

/** Each editor sends its own part: what it doesn't name stays. */
function mergeLayout(db: ServiceDatabase, projectId: string, changes: Record<string, unknown>): void {
  // Reading and writing share a transaction, so that no other change of the layout falls in
  // between and is lost.
  db.transaction(() => {
    const { layout } = statement<{ layout: string }>(db, "SELECT layout FROM projects WHERE id = ?").get(projectId)!;
    // Merges the top level alone: { a: 1, b: 2 } with { b: 3 } gives { a: 1, b: 3 }, but an object
    // under b would be replaced as a whole.
    const merged = JSON.stringify({ ...JSON.parse(layout), ...changes });
    // Leaves revision and updated_at alone, so a new layout doesn't move the project up in the
    // list.
    statement(db, "UPDATE projects SET layout = ? WHERE id = ?").run(merged, projectId);
  })();
}
