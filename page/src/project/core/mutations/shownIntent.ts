import { pageLogger } from "../../../log/pageLogger.ts";
import { rereadWorkingState } from "../adoption/adoptTransition.ts";
import { renderSessionIntents } from "../adoption/publishProjection.ts";
import type { IntentPatch } from "../changeIntent.ts";
import {
  addSessionIntent,
  isCurrentProjectSession,
  type ProjectSession,
  removeSessionIntent,
  sessionForProject,
} from "../projectSession.ts";

/** Shows what a change is going to do. */
export function showIntent(session: ProjectSession, requestKey: string, patch: IntentPatch): void {
  addSessionIntent(session, { requestKey, issuedAt: Date.now(), patch });
  renderSessionIntents(session);
}

/** For a change that the store didn't take. */
export function dropSessionIntent(session: ProjectSession, requestKey: string): void {
  if (removeSessionIntent(session, requestKey)) renderSessionIntents(session);
}

/** For a change that ended in a way that nobody foresaw. */
export function abandonSessionIntent(session: ProjectSession, requestKey: string): void {
  try {
    dropSessionIntent(session, requestKey);
  } catch (error) {
    pageLogger.error("[commit] Clearing an abandoned intent failed:", error);
  }
  scheduleReread(session);
}

/** Reads what the store has, for the session or for the one in which the project was opened again since. */
export async function rereadAfterUncertainty(session: ProjectSession): Promise<void> {
  const current = isCurrentProjectSession(session) ? session : sessionForProject(session.projectId);
  if (current) await rereadWorkingState(current);
}

export function scheduleReread(session: ProjectSession): void {
  rereadAfterUncertainty(session).catch((error) =>
    pageLogger.debug("[projectClient] re-reading the project failed", error),
  );
}
