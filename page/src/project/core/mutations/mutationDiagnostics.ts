/*
 * Reports to diagnostics how a change ended, once for a stored change and once for a failed one.
 * Both events take their context from the project id and the client operation id.
 */
import { safeParseDiagnosticIdentifier } from "@corvane/diagnostics";
import { emitDiagnostic, PAGE_SERVICE } from "../../../diagnostics/emitDiagnostic.ts";
import { changeContext } from "../diagnostics/changeContext.ts";
import type { ProjectMutationReceipt } from "../store/mutationReceipt.ts";

/**
 * An idempotent receipt is reported as a replay, not as a second commit.
 */
export function reportMutationStored(receipt: ProjectMutationReceipt): void {
  const { projectId, clientOpId, idempotent, resultingWorkingGeneration: revision, affected } = receipt;
  // Only the first clip is named, and the count stands for the rest. With no clips the count is 0.
  const affectedClipId = safeParseDiagnosticIdentifier(affected.clipIds[0]);
  emitDiagnostic({
    event: idempotent ? "project.mutation.replayed" : "project.mutation.committed",
    service: PAGE_SERVICE,
    context: changeContext(projectId, clientOpId),
    attributes: {
      ...(revision !== undefined && { revision }),
      affectedClipCount: affected.clipIds.length,
      ...(affectedClipId && { affectedClipId }),
    },
  });
}

export function reportMutationFailed(projectId: string, clientOpId: string): void {
  // Callers send this for an outcome of "unknown" too, so the event doesn't prove that nothing was
  // written.
  emitDiagnostic({
    event: "project.mutation.failed",
    service: PAGE_SERVICE,
    context: changeContext(projectId, clientOpId),
    error: { code: "LOCAL_MUTATION_FAILED", recoverable: true },
  });
}
