import { pageLogger } from "../../../log/pageLogger.ts";
import { sleep } from "../../../time/index.ts";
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

const FIRST_PAUSE_MS = 500;
const LONGEST_PAUSE_MS = 10_000;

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

/** Tries again, each time a little later: until it works, the page may show what the store hasn't got. */
export function scheduleReread(session: ProjectSession, pauseMs = FIRST_PAUSE_MS): void {
  rereadAfterUncertainty(session).catch(async (error) => {
    pageLogger.debug("[projectClient] re-reading the project failed", error);
    await sleep(pauseMs);
    scheduleReread(session, Math.min(2 * pauseMs, LONGEST_PAUSE_MS));
  });
}
