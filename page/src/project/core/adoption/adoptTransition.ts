import type { ProjectedOutcome, ProjectState } from "@corvane/agent";
import type { ProjectProjectionPatch } from "@corvane/project-ops";
import { pageLogger } from "../../../log/pageLogger.ts";
import { applyProjectionPatch } from "../projection/applyProjectionPatch.ts";
import { buildWorkingProjection } from "../projection/buildWorkingProjection.ts";
import {
  acceptedSessionState,
  isCurrentProjectSession,
  type ProjectSession,
  runSessionReread,
  sessionRereadInFlight,
} from "../projectSession.ts";
import { requireLocalProjectBridge } from "../store/localProjectBridge.ts";
import { classifyTransition, type WorkingStateTransition } from "./classifyTransition.ts";
import { commitAcceptedState } from "./publishProjection.ts";

/**
 * "dropped": it belongs to no project that is open. "stale": the page is further already. "reread": changes were
 * missed, and the store is being read anew.
 */
export type AdoptionOutcome = "dropped" | "stale" | "reread" | "duplicate" | "adopted";

/** Takes over what one change did to the project. */
export function adoptProjectTransition(
  session: ProjectSession,
  transition: WorkingStateTransition,
  patch: ProjectProjectionPatch,
): AdoptionOutcome {
  if (!isCurrentProjectSession(session) || patch.projectId !== session.projectId) return "dropped";
  const accepted = acceptedSessionState(session);
  const fit = classifyTransition(accepted, transition, patch);
  if (fit === "stale") return "stale";
  if (!accepted || fit === "gap") {
    rereadWorkingState(session, patch.entityBootstrap ? "entity-bootstrap" : undefined).catch((error) =>
      pageLogger.warn("[projectClient] authoritative re-read failed", error),
    );
    return "reread";
  }
  if (fit === "duplicate") {
    const { confirmedRevision } = patch;
    if (confirmedRevision > accepted.confirmedRevision) {
      commitAcceptedState(session, { ...accepted, confirmedRevision }, { source: "transition" });
    }
    return "duplicate";
  }
  const hasMetadata = patch.projectMetadata !== undefined;
  commitAcceptedState(session, applyProjectionPatch(accepted, patch), { source: "transition", hasMetadata });
  return "adopted";
}

/** Takes over the whole project as the store has it. False when the page has a newer state, or another project. */
export function adoptAuthoritativeState(session: ProjectSession, state: ProjectState, reason: string): boolean {
  const { projectId, workingGeneration } = state;
  if (!isCurrentProjectSession(session) || projectId !== session.projectId) return false;
  const previous = acceptedSessionState(session);
  const known = previous?.workingGeneration ?? null;
  if (known !== null && workingGeneration < known) return false;
  const accepted = buildWorkingProjection(projectId, state.workingSnapshot, state, previous);
  commitAcceptedState(session, accepted, { source: "authoritative", reason, hasMetadata: true, forceSelection: true });
  return true;
}

/** False when the store has no such project. */
export async function refreshWorkingProjection(session: ProjectSession, reason: string): Promise<boolean> {
  const state = await requireLocalProjectBridge().getProjectState(session.projectId);
  return state !== null && adoptAuthoritativeState(session, state, reason);
}

export function rereadWorkingState(session: ProjectSession, reason = "projection-repair"): Promise<void> {
  return runSessionReread(session, async () => {
    await refreshWorkingProjection(session, reason);
  });
}

/** For what was changed by another way than a mutation of this page. Ends when the page has followed. */
export async function adoptMutationResult(
  session: ProjectSession | null,
  { transition, patch }: Pick<ProjectedOutcome, "transition" | "patch">,
): Promise<AdoptionOutcome | null> {
  if (!session || !isCurrentProjectSession(session) || patch.projectId !== session.projectId) return null;
  const outcome = adoptProjectTransition(session, transition, patch);
  if (outcome === "reread") await sessionRereadInFlight(session);
  return outcome;
}
