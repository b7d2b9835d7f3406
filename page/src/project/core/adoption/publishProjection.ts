/*
 * Puts a project's accepted state, with the session's pending intents laid over it, into the
 * replica that the page shows, and then runs the effects that follow from the difference. A newly
 * accepted state and a mere change of intents share the same publishing step, which returns what
 * was shown before and after. Replica, active project and settings change within one batch.
 * Closing a project takes its entities out again and resets the session only if it was the active
 * one.
 */
import { ZERO_CONFIRMED_REVISION } from "@corvane/project-ops";
import { batchAppViewUpdates, getAppView } from "../../../appState/appView.ts";
import { transportPort } from "../../../appState/ports.ts";
import { projectMetadataPublisher } from "../../../appState/projectMetadataPublisher.ts";
import { getProjectReplica, setProjectReplica } from "../../../appState/projectReplica.ts";
import { clearProjectDeletionMark, isProjectDeleting } from "../deletionMarks.ts";
import type { AcceptedWorkingState } from "../projection/acceptedWorkingState.ts";
import { installWorkingProjection, removeProjectEntities } from "../projection/installWorkingProjection.ts";
import { keepShown } from "../projection/keepShown.ts";
import { overlaySessionIntents } from "../projection/overlaySessionIntents.ts";
import {
  acceptedSessionState,
  currentProjectSession,
  endProjectSession,
  type ProjectSession,
  pendingSessionIntents,
  setAcceptedSessionState,
} from "../projectSession.ts";
import type { AdoptionSource, ProjectAdoptionSummary } from "./adoptionSummary.ts";
import { applyAdoptionEffects } from "./applyAdoptionEffects.ts";
import type { ShownProject } from "./projectionChange.ts";
import { forgetPublishedMetadata, publishSessionMetadata } from "./projectMetadata.ts";

/**
 * Intents are excluded as a source, because they change what is shown but not the accepted state;
 * they go through renderSessionIntents.
 */
interface CommitOptions {
  readonly source: Exclude<AdoptionSource, "intent">;
  readonly reason?: string;
  /** Whether the project's settings came along. */
  readonly hasMetadata?: boolean;
  /** Lets the editors look at the selection again even if it seems unchanged. */
  readonly forceSelection?: boolean;
}

/** Takes over a state that the store has, and shows it. */
export function commitAcceptedState(
  session: ProjectSession,
  state: AcceptedWorkingState,
  { source, reason, hasMetadata = false, forceSelection = false }: CommitOptions,
): ProjectAdoptionSummary {
  // Has to be read before the next line replaces it, or before and after would be the same state.
  const accepted = { before: acceptedSessionState(session), after: state };
  // Must come before publishing: publishSessionMetadata reads the settings from the session's
  // accepted state, not from an argument, and would hand on the old ones.
  setAcceptedSessionState(session, state);
  const { before, after } = publishWorkingProjection(session, state);
  const context = { session, source, reason, hasMetadata, forceSelection, state, accepted };
  return applyAdoptionEffects(context, before, after);
}

/** Shows the project anew, when changes on their way came or went. */
export function renderSessionIntents(session: ProjectSession): ProjectAdoptionSummary | null {
  // Before the first state is accepted there is nothing to lay the intents over, so nothing is
  // shown.
  const state = acceptedSessionState(session);
  if (!state) return null;
  const { before, after } = publishWorkingProjection(session, state);
  // Without the pair of accepted states, since only the overlay changed and the accepted state
  // stayed the same.
  const context = { session, source: "intent", hasMetadata: false, forceSelection: false, state } as const;
  return applyAdoptionEffects(context, before, after);
}

/** Whoever follows the app view hears of it once, when everything fits together. */
function publishWorkingProjection(
  session: ProjectSession,
  state: AcceptedWorkingState,
): { readonly before: ShownProject; readonly after: ShownProject } {
  // Taken before the batch, because the effects compare it with what is shown afterwards.
  const before = shownProject();
  batchAppViewUpdates(() => {
    const { projectId, sessionId } = session;
    const replica = getProjectReplica();
    // The accepted state goes to the installation beside the projection, as only the latter has
    // the pending intents in it.
    const projection = keepShown(replica, overlaySessionIntents(state, pendingSessionIntents(session)));
    setProjectReplica({
      ...installWorkingProjection(replica, projectId, state, projection),
      session: { projectId, sessionId },
    });
    // A project that is being deleted still gets its replica, but isn't announced as the active
    // one.
    if (!isProjectDeleting(projectId)) projectMetadataPublisher.publishActiveProject(projectId);
    publishSessionMetadata(session);
  });
  return { before, after: shownProject() };
}

const shownProject = (): ShownProject => ({ view: getAppView(), transport: transportPort.read().read() });

/** Lets go of a project that is closed or deleted. */
export function closeProjectProjection(projectId: string, { wasActive }: { readonly wasActive: boolean }): void {
  const session = currentProjectSession();
  const openProjectId = getAppView().projectId;
  // Reads as (session || openProjectId) ? … : wasActive, so the caller's word counts only when
  // neither is set. With project "b" open, closing "a" gives false even if wasActive is true.
  const isActive =
    session || openProjectId ? session?.projectId === projectId || openProjectId === projectId : wasActive;
  if (session?.projectId === projectId) endProjectSession(session);
  clearProjectDeletionMark(projectId);
  batchAppViewUpdates(() => {
    const replica = getProjectReplica();
    // A copy, so that the map in the present replica stays unchanged until the new replica takes
    // its place.
    const generations = new Map(replica.workingGenerationByProject);
    generations.delete(projectId);
    // Later fields win over those from removeProjectEntities. For a project in the background the
    // last spread adds nothing, so revision and session stay.
    setProjectReplica({
      ...removeProjectEntities(replica, projectId, isActive),
      workingGenerationByProject: generations,
      ...(isActive && { confirmedRevision: ZERO_CONFIRMED_REVISION, session: null }),
    });
    // For a project in the background the published settings are those of another one and have to
    // stay.
    if (isActive) forgetPublishedMetadata();
  });
}
