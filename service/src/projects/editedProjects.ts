/*
 * Joins access checks, cached snapshots, writing and notification, so that an edit takes the same
 * path wherever it comes from. An edit runs inside the group commit, and listeners hear of it
 * after that has settled. Reading goes through the same snapshots that edits adopt.
 */
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import type { JsonText } from "../http/router.ts";
import { createGroupCommit } from "../store/groupCommit.ts";
import type { ServiceDatabase } from "../store/openDatabase.ts";
import { type ApplyRequest, applyOperations } from "./applyOperations.ts";
import { findProject, visibleProject } from "./projectAccess.ts";
import { createProjectSnapshots, type ProjectSnapshots } from "./projectSnapshots.ts";

type AppliedListener = (projectId: string, event: JsonText) => void;

/** The published projects, and who hears of their changes, whichever way these come. */
export interface EditedProjects {
  readonly snapshots: ProjectSnapshots;
  snapshotFor(userId: string, projectId: string): EngineProjectSnapshot;
  /** For answers that need a snapshot also where the user may see none. */
  snapshotOrNothing(userId: string, projectId: string): EngineProjectSnapshot;
  /** Answers the event, once it is on the disk. */
  apply(userId: string, projectId: string, request: ApplyRequest): Promise<JsonText>;
  onApplied(listener: AppliedListener): () => void;
}

export function createEditedProjects(db: ServiceDatabase): EditedProjects {
  const snapshots = createProjectSnapshots(db);
  // applyOperations adopts its snapshot while the transaction is still open, so the commit is
  // given the means to drop what is cached.
  const commit = createGroupCommit(db, snapshots.forgetAll);
  const listeners = new Set<AppliedListener>();
  return {
    snapshots,
    snapshotFor(userId, projectId) {
      visibleProject(db, userId, projectId);
      return snapshots.get(projectId);
    },
    snapshotOrNothing(userId, projectId) {
      const project = findProject(db, projectId);
      if (project?.user_id === userId && project.visibility === "visible") return snapshots.get(projectId);
      // Unknown, foreign and unpublished projects all look alike here. Revision 0 can't be
      // mistaken for a new project, which starts at 1.
      return { projectId, revision: 0, project: { id: projectId, name: "", revision: 0 }, tracks: [], clips: [] };
    },
    async apply(userId, projectId, request) {
      const { event, isRepeated } = await commit(() => applyOperations(db, snapshots, { userId, projectId, request }));
      // A repeat was announced when it was first applied, so its sender gets the event and the
      // listeners hear nothing.
      if (!isRepeated) for (const listener of listeners) listener(projectId, event);
      return event;
    },
    onApplied(listener) {
      // Being a set, this holds a function once even if it is added twice, and one removal ends
      // it.
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}
