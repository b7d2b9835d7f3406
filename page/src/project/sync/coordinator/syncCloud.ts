/*
 * Gives a project's sync one interface to the hosted service, so that the coordinator needn't know
 * which client answers. Edits, history and connections go through the realtime client, snapshots
 * through the agent API. Snapshots are checked before they are handed on.
 */
import {
  type EngineProjectSnapshot,
  isShallowEngineProjectSnapshot,
  type ProjectSyncEvent,
} from "@corvane/project-ops";
import { getAgentApiService } from "../../../api/agentApiServiceHolder.ts";
import { getProjectRealtimeClient } from "../realtime/realtimeClientHolder.ts";
import type { ApplyOpsRequest } from "../realtime/realtimeMessages.ts";

/** What a project's sync asks of the hosted service. */
export interface SyncCloud {
  applyOps(projectId: string, request: ApplyOpsRequest): Promise<ProjectSyncEvent>;
  /** In ascending order of their revisions, without a gap. */
  listSince(projectId: string, fromRevision: number, limit: number): Promise<readonly ProjectSyncEvent[]>;
  /**
   * Rejects when there is no valid snapshot, so callers never get an empty one.
   */
  snapshot(projectId: string): Promise<EngineProjectSnapshot>;
  connect(projectId: string, eventsOnly: boolean): Promise<void>;
  /** Tells how far the service is whenever a connection begins. */
  onRevision(listener: (known: { readonly projectId: string; readonly revision: number }) => void): () => void;
  /** Tells that a connection begins, before it says how far the service is. */
  onConnectionOpened(listener: (projectId: string) => void): () => void;
  onConnectionLost(listener: (projectId: string) => void): () => void;
}

/**
 * Both clients are looked up at each call, so this object can exist before they do.
 */
export const defaultSyncCloud: SyncCloud = {
  applyOps: (projectId, request) => getProjectRealtimeClient().applyProjectOpsHttp(projectId, request),
  // `listHistory` takes a page shorter than `limit` as the last: of 1000 asked for, 1000 events
  // lead to another request, 999 end it.
  listSince: (projectId, fromRevision, limit) =>
    getProjectRealtimeClient().listProjectOperationsSince(projectId, fromRevision, { limit }),
  snapshot: fetchCloudSnapshot,
  connect(projectId, eventsOnly) {
    const client = getProjectRealtimeClient();
    return eventsOnly ? client.connectForEventsOnly(projectId) : client.connect(projectId);
  },
  onRevision: (listener) => getProjectRealtimeClient().onSnapshotRevision(listener),
  onConnectionOpened: (listener) => getProjectRealtimeClient().onConnectionOpened(listener),
  onConnectionLost: (listener) => getProjectRealtimeClient().onConnectionLost(listener),
};

async function fetchCloudSnapshot(projectId: string): Promise<EngineProjectSnapshot> {
  const snapshot: unknown = await getAgentApiService().getProjectSnapshot(projectId);
  // The id is compared as well, or another project's valid snapshot could replace this one's
  // content.
  if (isShallowEngineProjectSnapshot(snapshot) && snapshot.projectId === projectId) return snapshot;
  throw new Error("The cloud returned an invalid project snapshot");
}
