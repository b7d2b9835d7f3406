/*
 * Collects the client operation ids and revisions of edits in the service's history, from this
 * device's stored revision up to a given one.
 */
import type { ReseedFromCloudInput } from "@corvane/agent";
import { errorMessageOf } from "../../../log/logText.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { type ProjectSync, storedConfirmedRevision } from "./projectSync.ts";
import { listHistory } from "./remoteHistory.ts";

type CommittedEntries = NonNullable<ReseedFromCloudInput["committed"]>;

/** The edits that a copy of the service's has already: the store must not apply them a second time. */
export async function listCommittedEntries(
  { cloud }: ProjectSync,
  projectId: string,
  upToRevision: number,
): Promise<CommittedEntries> {
  const committed: CommittedEntries[number][] = [];
  try {
    const from = (await storedConfirmedRevision(projectId)) ?? 0;
    for await (const events of listHistory(cloud, projectId, from)) {
      const included = events.filter(({ revision }) => revision <= upToRevision);
      committed.push(
        ...included.filter((event) => event.clientOpId).map(({ clientOpId, revision }) => ({ clientOpId, revision })),
      );
      // Up to revision 12, a batch of 11, 12 and 13 keeps two of three, so the end is passed. A
      // batch that ends exactly at 12 stops here too, which spares another request.
      if (included.length < events.length || events.at(-1)?.revision === upToRevision) break;
    }
    return committed;
  } catch (error) {
    const text = "[ProjectSyncCoordinator] Could not list the cloud history already committed";
    pageLogger.warn(text, errorMessageOf(error, "unknown error"));
    // What was gathered before the failure is dropped, so the caller gets no partial list.
    return [];
  }
}
