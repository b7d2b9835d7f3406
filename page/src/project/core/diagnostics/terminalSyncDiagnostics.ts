/*
 * Reports the end of a change's way to the hosted service, at most once for each id it still
 * remembers. Rejections and plain acknowledgements are emitted at once. Where the desktop bridge
 * offers diagnostics and the project is known, an acknowledgement first reads the local log and
 * the outbox, and is emitted later.
 */
import { safeParseDiagnosticIdentifier } from "@corvane/diagnostics";
import type { ProjectSyncEvent } from "@corvane/project-ops";
import { desktopBridge } from "../../../desktop/desktopBridge.ts";
import { emitDiagnostic, PAGE_SERVICE } from "../../../diagnostics/emitDiagnostic.ts";
import { getLocalProjectBridge } from "../store/localProjectBridge.ts";
import { changeContext } from "./changeContext.ts";

/**
 * Bounds the memory of ids. A change that has been forgotten would be told again.
 */
export const MAX_SYNC_TERMINALS = 512;

type SyncedEvent = Pick<ProjectSyncEvent, "projectId" | "revision">;

interface SyncTerminal {
  readonly clientOpId: string;
  readonly event: "project.sync.acknowledged" | "project.sync.rejected";
  readonly syncEvent?: SyncedEvent;
  readonly outcome?: "conflict" | "dead";
}

const REJECTIONS = {
  conflict: { code: "PROJECT_SYNC_CONFLICT", recoverable: true },
  dead: { code: "PROJECT_SYNC_DEAD", recoverable: false },
} as const;

/** Says once for each change how its way to the hosted service ended. */
export function createTerminalSyncDiagnostics(): (terminal: SyncTerminal) => void {
  const told = new Set<string>();
  return function emitSyncDiagnosticTerminal({ clientOpId, event, syncEvent, outcome }) {
    if (told.has(clientOpId)) return;
    told.add(clientOpId);
    // A Set iterates in insertion order, so the oldest go first: with 513 ids, one is dropped.
    for (const oldest of told) {
      if (told.size <= MAX_SYNC_TERMINALS) break;
      told.delete(oldest);
    }

    const context = changeContext(syncEvent?.projectId, clientOpId);
    if (event === "project.sync.rejected") {
      // A rejection without an outcome emits nothing, yet its id already counts as told.
      if (outcome) emitDiagnostic({ event, service: PAGE_SERVICE, context, error: REJECTIONS[outcome] });
    } else if (syncEvent?.projectId && desktopBridge()?.diagnostics) {
      void emitAcknowledgedDiagnosticProof(clientOpId, syncEvent);
    } else {
      const attributes = syncEvent ? { revision: syncEvent.revision } : {};
      emitDiagnostic({ event, service: PAGE_SERVICE, context, attributes });
    }
  };
}

/** Also looks whether the change is in the log, and gone from what waits. */
async function emitAcknowledgedDiagnosticProof(
  clientOpId: string,
  { projectId, revision }: SyncedEvent,
): Promise<void> {
  const bridge = getLocalProjectBridge();
  // `allSettled` lets the diagnostic go out even if a read fails. A failed read then shows as not
  // readable or not cleared.
  const [mutation, entry] = await Promise.allSettled([
    bridge?.getLocalMutationByClientOpId(projectId, clientOpId),
    bridge?.getOutboxEntry(clientOpId),
  ]);
  const found = mutation.status === "fulfilled" ? mutation.value : null;
  const affectedClipId = safeParseDiagnosticIdentifier(found?.affectedClipIds[0]);
  emitDiagnostic({
    event: "project.sync.acknowledged",
    service: PAGE_SERVICE,
    context: changeContext(projectId, clientOpId),
    attributes: {
      revision,
      operationReadable: Boolean(found),
      outboxCleared: bridge !== null && entry.status === "fulfilled" && entry.value === null,
      ...(affectedClipId && { affectedClipId }),
    },
  });
}
