import type { AssetTransferProgress, ConflictContext, ProjectAssetSyncSummary } from "@corvane/agent";
import { isShallowEngineProjectSnapshot } from "@corvane/project-ops";
import { sessionStore } from "../../session/sessionSlice.ts";
import { defineStoreSlice } from "../../store/storeSlice.ts";
import type { ProjectSyncState } from "./outbox/outboxDrainWorker.ts";

/** How a project stands with the hosted service. */
interface ProjectSyncRecord {
  readonly status: ProjectSyncState;
  readonly pendingCount: number;
  readonly conflictContext: ConflictContext | null;
}

/** The first six are the open project's. */
interface SyncState {
  projectSyncStatus: ProjectSyncState;
  projectSyncPendingCount: number;
  /** Why the exchange goes on for so long, where only the user can help. */
  projectSyncReason: string | null;
  projectAssetSyncSummary: ProjectAssetSyncSummary | null;
  projectAssetTransferProgress: AssetTransferProgress | null;
  projectConflictContext: ConflictContext | null;
  /** Every project that has reported. */
  projectSyncByProjectId: ReadonlyMap<string, ProjectSyncRecord>;

  /** Of the open project, unless another one is named. */
  setProjectSyncStatus(status: ProjectSyncState, pendingCount?: number, projectId?: string, reason?: string): void;
  setProjectAssetSyncSummary(summary: ProjectAssetSyncSummary | null): void;
  setProjectAssetTransferProgress(progress: AssetTransferProgress | null): void;
  /** Of the project that the context's snapshot names, unless another one is named. */
  setProjectConflictContext(context: ConflictContext | null, projectId?: string): void;
  /** Shows how a project stands that has just become the open one. */
  applySyncStateForProject(projectId: string): void;
}

export const { slice: syncSlice, store: syncStore } = defineStoreSlice<SyncState>("sync", (set, get) => {
  const openProjectId = () => sessionStore.getState().projectId;

  /** Without a project, what is reported is only shown. */
  function report(projectId: string, record: ProjectSyncRecord, shown: Partial<SyncState>): void {
    const isShown = !projectId || projectId === openProjectId();
    const projectSyncByProjectId = projectId
      ? new Map(get().projectSyncByProjectId).set(projectId, record)
      : get().projectSyncByProjectId;
    set({ projectSyncByProjectId, ...(isShown && shown) });
  }

  return {
    projectSyncStatus: "synced",
    projectSyncPendingCount: 0,
    projectSyncReason: null,
    projectAssetSyncSummary: null,
    projectAssetTransferProgress: null,
    projectConflictContext: null,
    projectSyncByProjectId: new Map(),

    setProjectSyncStatus(status, pendingCount = 0, projectId = openProjectId(), reason) {
      const { projectSyncByProjectId, projectConflictContext } = get();
      const shownContext = projectId === openProjectId() ? projectConflictContext : null;
      const conflictContext = projectSyncByProjectId.get(projectId)?.conflictContext ?? shownContext;
      const shown = {
        projectSyncStatus: status,
        projectSyncPendingCount: pendingCount,
        projectSyncReason: reason ?? null,
      };
      report(projectId, { status, pendingCount, conflictContext }, shown);
    },
    setProjectAssetSyncSummary: (projectAssetSyncSummary) => set({ projectAssetSyncSummary }),
    setProjectAssetTransferProgress: (projectAssetTransferProgress) => set({ projectAssetTransferProgress }),
    setProjectConflictContext(conflictContext, projectId = projectOf(conflictContext) ?? openProjectId()) {
      const known = get().projectSyncByProjectId.get(projectId);
      const shownCount = projectId === openProjectId() ? get().projectSyncPendingCount : 0;
      const otherStatus = known && known.status !== "conflict" ? known.status : "synced";
      const record: ProjectSyncRecord = {
        status: conflictContext ? "conflict" : otherStatus,
        pendingCount: known?.pendingCount ?? shownCount,
        conflictContext,
      };
      report(projectId, record, { projectConflictContext: conflictContext });
    },
    applySyncStateForProject(projectId) {
      const record = get().projectSyncByProjectId.get(projectId);
      set({
        // Nobody knows yet: it is about to be brought in step.
        projectSyncStatus: record?.status ?? "syncing",
        projectSyncPendingCount: record?.pendingCount ?? 0,
        projectSyncReason: null,
        projectConflictContext: record?.conflictContext ?? null,
      });
    },
  };
});

function projectOf(context: ConflictContext | null): string | undefined {
  return isShallowEngineProjectSnapshot(context?.snapshot) ? context.snapshot.projectId : undefined;
}
