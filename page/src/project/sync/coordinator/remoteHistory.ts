import type { ProjectSyncEvent } from "@corvane/project-ops";
import type { SyncCloud } from "./syncCloud.ts";

/** Events in one request. */
export const REMOTE_HISTORY_PAGE_SIZE = 1000;

/** The service's history after a revision, page by page. */
export async function* listHistory(
  cloud: SyncCloud,
  projectId: string,
  afterRevision: number,
): AsyncGenerator<readonly ProjectSyncEvent[]> {
  let from = afterRevision;
  for (;;) {
    const events = await cloud.listSince(projectId, from, REMOTE_HISTORY_PAGE_SIZE);
    if (events.length > 0) yield events;
    if (events.length < REMOTE_HISTORY_PAGE_SIZE) return;
    from = Math.max(...events.map(({ revision }) => revision));
  }
}
