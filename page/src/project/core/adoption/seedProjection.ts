/*
 * Brings a whole snapshot of a project into the page by one of two ways. With a local store, the
 * snapshot is seeded there if the project is absent, and the session is then refreshed from the
 * store. Without one, a snapshot from the hosted service is built into a working state and
 * committed directly, provided that it belongs to the current session and is newer than what was
 * accepted.
 */
import {
  buildEngineProjectSnapshot,
  confirmedRevision,
  type EngineProjectSnapshot,
  type ProjectEntityLists,
  type ProjectMetadataRecord,
} from "@corvane/project-ops";
import { buildWorkingProjection } from "../projection/buildWorkingProjection.ts";
import { acceptedSessionState, isCurrentProjectSession, type ProjectSession } from "../projectSession.ts";
import { getLocalProjectBridge, hasLocalProjectBridge } from "../store/localProjectBridge.ts";
import { refreshWorkingProjection } from "./adoptTransition.ts";
import { commitAcceptedState } from "./publishProjection.ts";

type ProjectRecord = Partial<ProjectMetadataRecord> | null;

/** Gives the store a project that it doesn't have yet. False when it has one, or when there is no store. */
export async function seedProjectSnapshot(
  snapshot: ProjectEntityLists,
  { project, updatedAt }: { readonly project?: ProjectRecord; readonly updatedAt?: number } = {},
): Promise<boolean> {
  const bridge = getLocalProjectBridge();
  if (!bridge) return false;
  // The store gets the snapshot's own revision as the confirmed one.
  const revision = confirmedRevision(snapshot.revision);
  return bridge.seedProjectStateIfAbsent(buildEngineProjectSnapshot(snapshot, project), revision, updatedAt);
}

export async function seedAndRefreshWorkingProjection(
  session: ProjectSession,
  snapshot: EngineProjectSnapshot,
  reason: string,
): Promise<boolean> {
  // The answer is left aside: false also means that the store has the project already, and the
  // refresh is due either way. A failed seeding rejects and skips the refresh.
  await seedProjectSnapshot(snapshot, { project: snapshot.project });
  return refreshWorkingProjection(session, reason);
}

export function adoptSnapshotForSession(
  session: ProjectSession,
  snapshot: ProjectEntityLists,
  { project, reason }: { readonly project?: ProjectRecord; readonly reason: string },
): Promise<boolean> {
  return seedAndRefreshWorkingProjection(session, buildEngineProjectSnapshot(snapshot, project), reason);
}

/** Where no store keeps the project, the hosted service's newer snapshot is the project. */
export function adoptRealtimeSnapshot(
  session: ProjectSession,
  snapshot: ProjectEntityLists,
  {
    project,
    reason,
    replace = false,
  }: { readonly project?: ProjectRecord; readonly reason: string; readonly replace?: boolean },
): boolean {
  const { projectId } = session;
  // With a store the snapshot is declined, since the store's state decides there.
  if (hasLocalProjectBridge() || !isCurrentProjectSession(session) || snapshot.projectId !== projectId) return false;
  const previous = acceptedSessionState(session);
  // With revision 7 accepted, a snapshot at 7 or below is declined and one at 8 is taken. With
  // replace, or before any state is accepted, every revision passes.
  if (previous && !replace && snapshot.revision <= previous.confirmedRevision) return false;
  // There is no working generation without a store. Null makes classifyTransition answer "apply"
  // to any later transition that isn't a bootstrap, and projectionChangeOf stamps the zero
  // generation instead.
  const clocks = { workingGeneration: null, confirmedRevision: confirmedRevision(snapshot.revision) };
  const state = buildWorkingProjection(projectId, buildEngineProjectSnapshot(snapshot, project), clocks, previous);
  commitAcceptedState(session, state, { source: "authoritative", reason, hasMetadata: true, forceSelection: true });
  return true;
}
