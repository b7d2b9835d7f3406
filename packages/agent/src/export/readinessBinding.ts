/*
 * Holds an export back unless its readiness result was made for the same project, working
 * generation and kind. The validator turns the first difference into a single blocker, and passes
 * on the readiness's own blockers only once all three agree. The asset lookup then takes those
 * blockers together with the same readiness, so validation has to come first.
 */
import type { WorkingGeneration } from "@corvane/project-ops";
import type { ExportKind, ExportReadiness, ExportReadinessBlocker } from "../edges/plain/mediaExport.ts";

/**
 * Every key needs the READINESS_ prefix: the asset lookup knows a failed binding by it alone.
 */
export const READINESS_BINDING_MESSAGES = {
  READINESS_MISSING: "Export readiness is required.",
  READINESS_PROJECT_MISMATCH: "Export readiness belongs to a different project.",
  READINESS_REVISION_MISMATCH: "Export readiness is stale for the requested project revision.",
  READINESS_KIND_MISMATCH: "Export readiness belongs to a different export kind.",
} as const;

/** What keeps the export from going on; nothing when the readiness is this export's own, and ready. */
export function validateExportReadinessBinding({
  readiness,
  expectedProjectId,
  expectedWorkingGeneration,
  expectedKind,
}: {
  readiness: ExportReadiness | undefined;
  expectedProjectId: string;
  expectedWorkingGeneration: WorkingGeneration;
  expectedKind: ExportKind;
}): readonly ExportReadinessBlocker[] {
  if (!readiness) return mismatch("READINESS_MISSING");
  if (readiness.projectId !== expectedProjectId) return mismatch("READINESS_PROJECT_MISMATCH");
  if (readiness.workingGeneration !== expectedWorkingGeneration) return mismatch("READINESS_REVISION_MISMATCH");
  if (readiness.kind !== expectedKind) return mismatch("READINESS_KIND_MISMATCH");
  return readiness.ready ? [] : readiness.blockers;
}

const mismatch = (code: keyof typeof READINESS_BINDING_MESSAGES) => [
  { code, message: READINESS_BINDING_MESSAGES[code] },
];

/** Another export's readiness says nothing about this one's assets. */
export function boundReadinessMissingAssetIds(
  readiness: ExportReadiness | undefined,
  blockers: readonly ExportReadinessBlocker[],
): string[] | undefined {
  // A matching readiness that isn't ready still gives its list, unless one of its own blocker
  // codes has this prefix.
  return blockers.some(({ code }) => code.startsWith("READINESS_")) ? undefined : readiness?.missingAssetIds;
}
