/*
 * Brings a test project from a snapshot to an open session: the store is seeded first, at the
 * snapshot's own revision, so that the projection refreshed afterwards has a stored project to
 * show.
 */
import { confirmedRevision, type EngineProjectSnapshot } from "@corvane/project-ops";
import { refreshWorkingProjection } from "../adoption/adoptTransition.ts";
import { type ProjectSession, startProjectSession } from "../projectSession.ts";
import { requireLocalProjectBridge } from "../store/localProjectBridge.ts";

/** Puts the project into the store, and opens it in the page. */
export async function openProject(snapshot: EngineProjectSnapshot): Promise<ProjectSession> {
  await requireLocalProjectBridge().seedProjectStateIfAbsent(snapshot, confirmedRevision(snapshot.revision));
  const session = startProjectSession(snapshot.projectId);
  await refreshWorkingProjection(session, "boot");
  return session;
}
