/*
 * Turns the outcome of an export service into the answer for the page, and marks answers that are
 * given a second time. The members to pass on are picked by name, so a new top-level member of a
 * service result stays out until it is added here. An answer with an export summary counts as
 * lasting, and by that test the coordinator decides what it remembers and replays.
 */
import type { MediaExportResult, MediaExportSummary } from "@corvane/agent";
import type { WorkingGeneration } from "@corvane/project-ops";
import type { ExportRecovery, ExportServiceResult, ExportSuccess } from "./exportResults.ts";

/** What the page is told: names of files, and never where they lie. */
export function pathFreeResult(result: ExportServiceResult, projectRevision: WorkingGeneration): MediaExportResult {
  switch (result.status) {
    case "success":
      return { status: "success", export: pathFreeExportSummary(result, projectRevision) };
    case "partial": {
      const { kind, code, message, recovery } = result;
      return {
        status: "failure",
        kind,
        code,
        message,
        export: pathFreeExportSummary(result, projectRevision),
        recovery,
      };
    }
    case "cancelled":
      return { status: "cancelled", kind: result.kind };
    case "failure": {
      const { kind, code, message, missingAssetIds } = result;
      return { status: "failure", kind, code, message, ...(missingAssetIds && { missingAssetIds }) };
    }
  }
}

export function pathFreeExportSummary(
  { kind, destination, files }: ExportSuccess | ExportRecovery,
  projectRevision: WorkingGeneration,
): MediaExportSummary {
  // The list is a new one, but its entries and the destination are the same objects as in the
  // service result.
  return { kind, projectRevision, destination, files: [...files] };
}

/** The files that were written, or that remain of an export that couldn't be undone. */
export type LastingResult = Extract<MediaExportResult, { export: MediaExportSummary }>;

/**
 * A partial export has the status "failure" and is lasting all the same, because its answer
 * carries an export summary.
 */
export const isLasting = (result: MediaExportResult): result is LastingResult => "export" in result;

/** For a request that waited for another's run. */
export function markInFlightJoin(result: MediaExportResult): MediaExportResult {
  // The first caller holds the same object, so the mark goes on a copy. A plain failure or a
  // cancellation is handed on as it is.
  return isLasting(result) ? { ...result, export: { ...result.export, idempotent: true } } : result;
}

export function replay(result: LastingResult): MediaExportResult {
  return { ...result, export: { ...result.export, idempotent: true, replayed: true } };
}
