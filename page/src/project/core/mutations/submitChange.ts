import { holdWindow } from "../../../desktop/index.ts";
import type { IntentPatch } from "../changeIntent.ts";
import { type HistoryOptions, type HistoryOutcome, recordHistoryStep } from "../history/recordHistoryStep.ts";
import { createProjectQueue } from "../projectQueue.ts";
import type { ProjectSession } from "../projectSession.ts";
import { abandonSessionIntent, showIntent } from "./shownIntent.ts";
import { closeWaitingNotes } from "./waitingNotes.ts";

interface Submission {
  readonly session: ProjectSession;
  readonly requestKey: string;
  /** Shown from now until the change has its outcome. */
  readonly intent?: IntentPatch;
  readonly history?: HistoryOptions;
}

/** What all changes have in common: their place in the undo history, what is shown meanwhile, and their turn. */
export async function submitChange<Result extends { readonly outcome: HistoryOutcome }>(
  { session, requestKey, intent, history }: Submission,
  attempt: () => Promise<Result>,
): Promise<Result> {
  const release = holdWindow("edit");
  const settle = history && recordHistoryStep(session, requestKey, history);
  try {
    if (intent) showIntent(session, requestKey, intent);
    const result = await serializeSessionMutation(session, attempt);
    settle?.(result.outcome);
    return result;
  } catch (error) {
    abandonSessionIntent(session, requestKey);
    settle?.({ status: "unknown" });
    throw error;
  } finally {
    release();
  }
}

const inOrder = createProjectQueue();

/** One change of a session after the other, in the order in which they were asked for. */
export function serializeSessionMutation<Result>(session: ProjectSession, run: () => Promise<Result>): Promise<Result> {
  closeWaitingNotes(session);
  return inOrder(session.sessionId, run);
}
