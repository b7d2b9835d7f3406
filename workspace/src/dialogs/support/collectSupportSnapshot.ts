/*
 * Gathers the state of the studio for a support report and hands it to buildSupportSnapshot. What
 * the stores hold is read at once, and what must be asked for is then awaited side by side.
 * Without an open project the lifecycle is null and the outbox empty.
 */
import { selectionStore } from "@corvane/page/appState";
import { desktopBridge } from "@corvane/page/desktop";
import { projectChats } from "@corvane/page/project/catalog";
import { correlationRegistry, listOpQueueEntries, localProjectLifecycle } from "@corvane/page/project/core";
import { syncStore } from "@corvane/page/project/sync";
import { sessionStore } from "@corvane/page/session";
import { getEngineDiagnostics, transportStore } from "@corvane/playback/host";
import { buildSupportSnapshot, type SupportSnapshot } from "./supportSnapshot.ts";

export async function collectSupportSnapshot(): Promise<SupportSnapshot> {
  // Everything up to the first await is read in one go, so project, track, chat and sync belong to
  // the same moment even if the user moves on.
  const { projectId, projectName } = sessionStore.getState();
  const facts = {
    projectId: projectId || null,
    projectName: projectName || null,
    trackId: selectionStore.getState().trackId || null,
    chatId: projectChats().currentChatId,
    audioHealth: transportStore.getState().audioEngineHealth,
    ...readSync(projectId),
  };
  // A lifecycle or an outbox that can't be read must not stop the report, so they fall back to
  // null and to an empty list.
  const [runtimeInfo, lifecycle, outbox] = await Promise.all([
    readRuntimeInfo(),
    projectId ? localProjectLifecycle(projectId).catch(() => null) : null,
    projectId ? listOutbox(projectId) : [],
  ]);
  return buildSupportSnapshot({
    ...facts,
    runtimeInfo,
    lifecycle,
    outbox,
    engineDiagnostics: getEngineDiagnostics(),
    correlation: correlationRegistry.getLatest() ?? null,
    url: location.href,
    userAgent: navigator.userAgent,
  });
}

/**
 * The project's own entry goes before the general values, field by field. An own pending count of
 * 0 is kept, because ?? replaces just null and undefined.
 */
function readSync(projectId: string) {
  const { projectSyncByProjectId, projectSyncStatus, projectSyncPendingCount, projectConflictContext } =
    syncStore.getState();
  const own = projectSyncByProjectId.get(projectId);
  const context = own?.conflictContext ?? projectConflictContext;
  // The general context may belong to another project. Its reason is left out if its snapshot
  // names a different one; a context without a snapshot is accepted.
  const snapshot = context?.snapshot as { projectId?: unknown } | undefined;
  return {
    syncStatus: own?.status ?? projectSyncStatus,
    pendingCount: own?.pendingCount ?? projectSyncPendingCount,
    conflictReason: context && (!snapshot || snapshot.projectId === projectId) ? context.reason : null,
  };
}

/**
 * Asks for the full information first, and for the version alone if there is none. Without a
 * desktop bridge both are undefined and the result is null.
 */
async function readRuntimeInfo(): Promise<object | null> {
  const bridge = desktopBridge();
  const info = await bridge?.getSupportRuntimeInfo();
  if (info) return info;
  const version = await bridge?.getAppVersion();
  return version ? { version } : null;
}

async function listOutbox(projectId: string) {
  try {
    // The await matters: without it a rejected promise would leave the function before catch could
    // see it.
    return await listOpQueueEntries(projectId);
  } catch {
    return [];
  }
}
