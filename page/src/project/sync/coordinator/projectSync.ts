import type { ConflictContext } from "@corvane/agent";
import type { ConfirmedRevision, EngineProjectSnapshot, ProjectSyncEvent } from "@corvane/project-ops";
import type { EventChannel } from "../../../store/eventChannel.ts";
import { acceptedSessionState, sessionForProject } from "../../core/projectSession.ts";
import { requireLocalProjectBridge } from "../../core/store/localProjectBridge.ts";
import type { DesktopOpQueueStore } from "../../core/store/opQueueStore.ts";
import type { OutboxDrainWorker } from "../outbox/outboxDrainWorker.ts";
import type { SyncCloud } from "./syncCloud.ts";

interface ProjectConflict {
  readonly projectId: string;
  readonly context: ConflictContext;
}

/** What everything that keeps projects in step with the hosted service works on. */
export interface ProjectSync {
  readonly cloud: SyncCloud;
  readonly store: DesktopOpQueueStore;
  readonly worker: OutboxDrainWorker;
  readonly conflictContexts: EventChannel<ProjectConflict>;
  /** Carries the project's id. */
  readonly conflictsResolved: EventChannel<string>;
  /** By client operation id: the service's revision on which an edit was last put without the user. */
  readonly autoRecoveredRevisions: Map<string, number>;
  /** Projects that are being repaired without the user. */
  readonly autoRepairing: Set<string>;
  /** By project: the service's revision from which it was last repaired without the user. */
  readonly autoRepairedRevisions: Map<string, number>;
  readonly loggedSyncBlocks: Set<string>;
  /** Says once how an edit's way to the service ended. */
  resolveEntry(clientOpId: string, result: "synced" | "queued" | "conflict" | "dead", event?: ProjectSyncEvent): void;
}

export const cloudSnapshotIfReachable = (cloud: SyncCloud, projectId: string): Promise<EngineProjectSnapshot | null> =>
  cloud.snapshot(projectId).catch(() => null);

/**
 * How far this device has followed the service; null for a project that it doesn't have. The open project's is known
 * without asking the store, which would send the whole project along.
 */
export async function localConfirmedRevision(projectId: string): Promise<ConfirmedRevision | null> {
  const session = sessionForProject(projectId);
  const accepted = session && acceptedSessionState(session);
  return accepted ? accepted.confirmedRevision : storedConfirmedRevision(projectId);
}

export async function storedConfirmedRevision(projectId: string): Promise<ConfirmedRevision | null> {
  return (await requireLocalProjectBridge().getProjectState(projectId))?.confirmedRevision ?? null;
}
