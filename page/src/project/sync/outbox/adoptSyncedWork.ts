import type { ProjectedOutcome } from "@corvane/agent";
import { pageLogger } from "../../../log/pageLogger.ts";
import { adoptMutationResult, rereadWorkingState } from "../../core/adoption/adoptTransition.ts";
import { sessionForProject } from "../../core/projectSession.ts";

/** Lets the open project follow what the store has taken in. Whatever goes wrong here, the store has it. */
export async function adoptSyncedWork(
  projectId: string,
  outcome: Pick<ProjectedOutcome, "transition" | "patch">,
): Promise<void> {
  const session = sessionForProject(projectId);
  if (!session) return;
  try {
    await adoptMutationResult(session, outcome);
  } catch (error) {
    pageLogger.warn("[ProjectSync] The page could not follow the store; re-reading", error);
    await rereadWorkingState(session).catch((failure) => pageLogger.warn("[ProjectSync] The re-read failed", failure));
  }
}
