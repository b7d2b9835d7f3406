/*
 * Turns a project snapshot and its sounds into one bundle file at a destination, and answers
 * expected failures as results. A request goes through the readiness check, the revision check and
 * a preflight that measures the content, and only then does a transaction stage the file. The
 * revision check is also handed to the streaming and runs once more after it, so that a project
 * edited meanwhile ends in a failure. Asking for the destination comes first in the variant with a
 * chooser, which then takes the same path.
 */
import {
  assertAuthoritativeRevision,
  chooseDestination,
  type ExportProjectBundleWithChooser,
  type ExportServiceResult,
  exportFailure,
  failureOf,
  type ProjectBundleExport,
  type RevisionSource,
  readinessFailure,
  reportTrustedExportError,
  sanitizeExportDisplayName,
  TrustedExportDestination,
  transactionFailure,
  withProjectBundleExtension,
} from "../export/index.ts";
import { assertEntryCount, type BundlePreflight, measureProjectBundle, validateBundleAssets } from "./bundleContent.ts";
import { streamProjectBundle } from "./writeBundle.ts";

const KIND = "project_bundle";

type BundleRequest = Omit<ProjectBundleExport, "chooseDestination">;

/** Asks where to, and writes the project with all its sounds into one file there. */
export const exportProjectBundleWithChooser: ExportProjectBundleWithChooser = async (request, source) => {
  // Comes before the question, so that nobody picks a place for an export that is blocked already.
  // The check is repeated in exportProjectBundle, which can also be called without a chooser.
  const blocked = projectBundleReadinessFailure(request);
  if (blocked) return blocked;
  const destination = await chooseDestination(KIND, request.chooseDestination);
  // What isn't a destination is already a finished result, and goes to the caller as it is.
  return TrustedExportDestination.isTrusted(destination)
    ? exportProjectBundle({ ...request, destination }, source)
    : destination;
};

export async function exportProjectBundle(
  request: BundleRequest & { destination: TrustedExportDestination },
  source: RevisionSource,
): Promise<ExportServiceResult> {
  const { destination, snapshot, assets, projectName = snapshot.project.name } = request;
  if (!TrustedExportDestination.isTrusted(destination)) return exportFailure(KIND, "destination_invalid");
  const blocked = projectBundleReadinessFailure(request);
  if (blocked) return blocked;
  const assertUnchanged = () => assertAuthoritativeRevision(request, source);
  try {
    await assertUnchanged();
  } catch (error) {
    reportTrustedExportError("project-bundle-revision", error);
    return failureOf(KIND, error, "readiness_blocked");
  }

  let preflight: BundlePreflight;
  try {
    assertEntryCount(assets);
    const { assetIds, errors } = validateBundleAssets(assets);
    // Returned rather than thrown, so that the ids of the failing assets reach the caller.
    if (errors.length > 0) return exportFailure(KIND, "asset_failed", { missingAssetIds: assetIds });
    preflight = measureProjectBundle(snapshot, assets, projectName);
  } catch (error) {
    reportTrustedExportError("project-bundle-preflight", error);
    return failureOf(KIND, error, "write_failed");
  }

  // The default further up replaces only undefined. An empty name gets this far, and becomes a
  // file name here.
  const name = withProjectBundleExtension(sanitizeExportDisplayName(projectName || "Corvane Project", "project"));
  try {
    const files = await destination.runTransaction(async (transaction) => {
      // In a directory the name may be taken, so the transaction allots one that is free.
      const fileName = destination.kind === "directory" ? transaction.allocateUniqueFileName(name) : name;
      await transaction.stageFile(fileName, (writer) => streamProjectBundle(writer, preflight, assertUnchanged));
      // Has to stay inside the transaction: a revision that changed during the stream then rejects
      // the callback, and the export fails.
      await assertUnchanged();
    });
    return { status: "success", kind: KIND, destination: destination.toSummary(), files };
  } catch (error) {
    reportTrustedExportError("project-bundle", error);
    return transactionFailure(KIND, error, destination);
  }
}

function projectBundleReadinessFailure(request: BundleRequest) {
  const blocked = readinessFailure(KIND, request);
  if (blocked) return blocked;
  const { snapshot, snapshotWorkingGeneration, expectedProjectId, expectedWorkingGeneration } = request;
  // Both the project and its generation have to be the expected ones: a snapshot of generation 7
  // is blocked when 8 is expected.
  if (snapshot.projectId !== expectedProjectId) return blockedBy("READINESS_PROJECT_MISMATCH");
  if (snapshotWorkingGeneration !== expectedWorkingGeneration) return blockedBy("READINESS_REVISION_MISMATCH");
  return undefined;
}

/** The page gets the code's own message. */
const blockedBy = (code: string) => exportFailure(KIND, "readiness_blocked", { blockers: [{ code, message: "" }] });
