import {
  boundReadinessMissingAssetIds,
  type ExportKind,
  type ExportReadiness,
  type MediaExportFailureCode,
  validateExportReadinessBinding,
} from "@corvane/agent";
import type { WorkingGeneration } from "@corvane/project-ops";
import { ExportServiceError, ExportTransactionRecoveryError, reportTrustedExportError } from "./exportErrors.ts";
import { type ExportFailure, type ExportServiceResult, exportFailure, exportRecovery } from "./exportResults.ts";
import type { TrustedExportDestination } from "./trustedExportDestination.ts";

// An export belongs to one state of the project. When the project changes before the files are where the user wants them,
// nothing is written: half of the files could show one state, and half another.

export interface BoundExport {
  /** As the main process itself found it. */
  readiness: ExportReadiness;
  expectedProjectId: string;
  expectedWorkingGeneration: WorkingGeneration;
}

export interface RevisionSource {
  /** What the store says now; fails for a project that it doesn't know. */
  getAuthoritativeWorkingGeneration(projectId: string): Promise<WorkingGeneration>;
}

export function readinessFailure(kind: ExportKind, bound: BoundExport): ExportFailure | undefined {
  const blockers = validateExportReadinessBinding({ ...bound, expectedKind: kind });
  if (blockers.length === 0) return undefined;
  const missingAssetIds = boundReadinessMissingAssetIds(bound.readiness, blockers);
  return exportFailure(kind, "readiness_blocked", { blockers, missingAssetIds });
}

export async function assertAuthoritativeRevision(bound: BoundExport, source: RevisionSource): Promise<void> {
  let stored: WorkingGeneration;
  try {
    stored = await source.getAuthoritativeWorkingGeneration(bound.expectedProjectId);
  } catch (error) {
    throw revisionMismatchError(error);
  }
  if (stored !== bound.expectedWorkingGeneration) throw revisionMismatchError();
}

export function revisionMismatchError(cause?: unknown): ExportServiceError {
  const message = "The project revision changed during export.";
  const blockers = [{ code: "READINESS_REVISION_MISMATCH", message }];
  return new ExportServiceError("The project changed during export.", "readiness_blocked", { blockers }, cause);
}

/** An error that doesn't say what it means counts as `otherwise`. */
export function failureOf(kind: ExportKind, error: unknown, otherwise: MediaExportFailureCode): ExportFailure {
  return error instanceof ExportServiceError
    ? exportFailure(kind, error.code, error.details, error)
    : exportFailure(kind, otherwise, {}, error);
}

export function transactionFailure(
  kind: ExportKind,
  error: unknown,
  destination: TrustedExportDestination,
): ExportServiceResult {
  return error instanceof ExportTransactionRecoveryError
    ? exportRecovery(kind, destination.toSummary(), error)
    : failureOf(kind, error, "write_failed");
}

/** The destination, or what the export ends with when there is none. */
export async function chooseDestination(
  kind: ExportKind,
  choose: () => Promise<TrustedExportDestination | null>,
): Promise<TrustedExportDestination | ExportServiceResult> {
  try {
    return (await choose()) ?? { status: "cancelled", kind };
  } catch (error) {
    reportTrustedExportError(`${kind.replace("_", "-")}-chooser`, error);
    return exportFailure(kind, "destination_invalid");
  }
}
