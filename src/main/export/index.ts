export {
  assertAuthoritativeRevision,
  chooseDestination,
  failureOf,
  type RevisionSource,
  readinessFailure,
  transactionFailure,
} from "./boundExport.ts";
export type { ProjectBundleAsset } from "./bundleAssets.ts";
export { ExportServiceError, ExportTransactionRecoveryError, reportTrustedExportError } from "./exportErrors.ts";
export { sanitizeExportDisplayName } from "./exportNames.ts";
export { type ExportServiceResult, exportFailure, lexicalCompare } from "./exportResults.ts";
export { removeKilledExports } from "./killedExports.ts";
export { PROJECT_BUNDLE_FILTER_NAME, withProjectBundleExtension } from "./projectBundleNames.ts";
export { registerMediaExportIpc } from "./registerMediaExportIpc.ts";
export type { ExportProjectBundleWithChooser, ProjectBundleExport } from "./runExport.ts";
export { TrustedExportDestination } from "./trustedExportDestination.ts";
