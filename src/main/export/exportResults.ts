/*
 * Turns the outcome of an export into the answer the page gets. A failure picks one sentence in a
 * fixed order: that of a lone readiness blocker, then the advice in the details, then what the
 * underlying error allows to say, then the general one for its code. Blockers get their wording
 * from a table and asset ids are filtered, while the account of an incomplete rollback is copied
 * field by field. Apart from asking whether the database is gone, the functions work on their
 * arguments and constant tables alone.
 */
import {
  diskFailureMessage,
  type ExportKind,
  type ExportReadinessBlocker,
  type MediaExportFailureCode,
  type MediaExportRecovery,
  type MediaExportSummary,
} from "@corvane/agent";
import { isDatabaseGone } from "../localProject/index.ts";
import {
  type ExportedFile,
  type ExportFailureDetails,
  type ExportTransactionRecoveryError,
  systemCodeOf,
} from "./exportErrors.ts";

// The page gets codes, fixed sentences and names of files, never a path or an error's own message.

export const PUBLIC_FAILURE_MESSAGES: Readonly<Record<MediaExportFailureCode, string>> = {
  readiness_blocked: "Export is blocked by readiness checks.",
  destination_invalid: "The selected export destination is invalid.",
  engine_failed: "The audio engine could not prepare the export.",
  asset_failed: "A required export asset could not be processed.",
  render_failed: "The export could not be rendered.",
  write_failed: "The export could not be written.",
  cancelled: "The export was cancelled.",
};

const WORK_DISK_FULL_MESSAGE =
  "The disk that holds Corvane's own data is full, so nothing was exported. Free some space there, and try again.";
const WORK_READ_ONLY_MESSAGE =
  "The folder that holds Corvane's own data can't be written to, so nothing was exported. Check who may change it, then try again.";

/**
 * Chosen by asking about the local database, not by an error code, so it has no entry in the map
 * below.
 */
const WORK_GONE_MESSAGE =
  "The folder that holds Corvane's own data is gone, so nothing was exported. If its disk was removed, connect it again, then restart the studio.";

/** Sound is rendered beside the studio's own data, wherever the export is to go. */
const WORK_MESSAGES = new Map([
  ["ENOSPC", WORK_DISK_FULL_MESSAGE],
  ["EDQUOT", WORK_DISK_FULL_MESSAGE],
  ["EROFS", WORK_READ_ONLY_MESSAGE],
  ["EACCES", WORK_READ_ONLY_MESSAGE],
  ["EPERM", WORK_READ_ONLY_MESSAGE],
]);

/**
 * A code that isn't listed gets the general sentence of readiness_blocked, so a new blocker needs
 * an entry here to say more than that.
 */
const PUBLIC_BLOCKER_MESSAGES = new Map([
  ["ENGINE_NOT_READY", "Audio engine is not ready for export."],
  ["MISSING_ASSET_REFERENCE", "A required asset is unavailable."],
  ["EMPTY_ARRANGEMENT", "The arrangement has no renderable content."],
  ["INVALID_RANGE_HINT", "The export range is invalid."],
  ["UNSUPPORTED_FORMAT_HINT", "The requested export format is unsupported."],
  ["INVALID_ASSET_HASH", "A required asset has an invalid content hash."],
  ["ASSET_NOT_PRESENT", "A required asset is not present."],
  ["ASSET_METADATA_MISMATCH", "A required asset does not match its trusted catalog metadata."],
  ["UNAVAILABLE_SYNTH_SOURCE", "A Synth sample source is unavailable."],
  ["READINESS_MISSING", "Export readiness is required."],
  ["READINESS_PROJECT_MISMATCH", "Export readiness belongs to a different project."],
  ["READINESS_REVISION_MISMATCH", "Export readiness is stale for the requested project revision."],
  ["READINESS_KIND_MISMATCH", "Export readiness belongs to a different export kind."],
]);

/**
 * An id that doesn't match is left out of the answer, not shortened: 128 characters pass, 129
 * don't, nor does an id with a dot, slash or space.
 */
const PUBLIC_ASSET_ID_RE = /^[A-Za-z0-9_-]{1,128}$/;

export type ExportDestinationSummary = MediaExportSummary["destination"];

export interface ExportSuccess {
  status: "success";
  kind: ExportKind;
  destination: ExportDestinationSummary;
  files: MediaExportSummary["files"];
}

export interface ExportFailure {
  status: "failure";
  kind: ExportKind;
  code: MediaExportFailureCode;
  message: string;
  missingAssetIds?: string[];
  blockers?: ExportReadinessBlocker[];
}

export interface ExportRecovery {
  status: "partial";
  kind: ExportKind;
  code: "rollback_incomplete";
  message: string;
  destination: ExportDestinationSummary;
  files: ExportedFile[];
  /** Where the user finds what an undone export has left in their folder. */
  recovery: MediaExportRecovery;
}

export type ExportServiceResult =
  ExportSuccess | ExportFailure | ExportRecovery | { status: "cancelled"; kind: ExportKind };

export function exportFailure(
  kind: ExportKind,
  code: MediaExportFailureCode,
  { blockers, missingAssetIds, advice }: ExportFailureDetails = {},
  cause?: unknown,
): ExportFailure {
  const publicBlockers = blockers && publicExportBlockers(blockers);
  // Any single READINESS_ blocker counts, a missing readiness or one for another project as well
  // as an outdated revision. A second blocker of whatever kind makes this false, and the advice or
  // the failure's own sentence is used.
  const isStale = publicBlockers?.length === 1 && publicBlockers[0].code.startsWith("READINESS_");
  return {
    status: "failure",
    kind,
    code,
    message: isStale ? publicBlockers[0].message : (advice ?? failureMessage(code, cause)),
    missingAssetIds: missingAssetIds?.filter((id) => PUBLIC_ASSET_ID_RE.test(id)).sort(lexicalCompare),
    blockers: publicBlockers,
  };
}

/**
 * The same system code can mean two places: ENOSPC with render_failed is the disk of the studio's
 * own data, with write_failed that of the chosen folder. With other failure codes the system's
 * code changes nothing.
 */
function failureMessage(code: MediaExportFailureCode, cause: unknown): string {
  // Asked before any system code, so a vanished database wins over whatever the error itself
  // reports.
  if ((code === "render_failed" || code === "asset_failed") && isDatabaseGone()) return WORK_GONE_MESSAGE;
  const systemCode = systemCodeOf(cause) ?? "";
  const reason =
    (code === "render_failed" && WORK_MESSAGES.get(systemCode)) ||
    (code === "write_failed" && diskFailureMessage(systemCode));
  return reason || PUBLIC_FAILURE_MESSAGES[code];
}

export function exportRecovery(
  kind: ExportKind,
  destination: ExportDestinationSummary,
  { remainingFiles, preservedOriginals, destinationsLeftInPlace }: ExportTransactionRecoveryError,
): ExportRecovery {
  // Copied by field name, so a field added to the error's entries doesn't reach the page until it
  // is listed here.
  return {
    status: "partial",
    kind,
    code: "rollback_incomplete",
    message: "Export rollback was incomplete and may require recovery.",
    destination,
    files: remainingFiles.map(({ fileName, byteLength }) => ({ fileName, byteLength })),
    recovery: {
      preservedOriginals: preservedOriginals.map(({ fileName, keptAs }) => ({ fileName, keptAs })),
      destinationsLeftInPlace: [...destinationsLeftInPlace],
    },
  };
}

export function publicExportBlockers(blockers: readonly ExportReadinessBlocker[]): ExportReadinessBlocker[] {
  // The incoming message is dropped and only the code kept, in the same order, so the answer has
  // one entry for each blocker.
  return blockers.map(({ code }) => ({
    code,
    message: PUBLIC_BLOCKER_MESSAGES.get(code) ?? PUBLIC_FAILURE_MESSAGES.readiness_blocked,
  }));
}

/** By character codes, the same in every language. */
export function lexicalCompare(one: string, other: string): -1 | 0 | 1 {
  // The answer is 0 for equal strings alone. Capitals come before small letters, so "B" sorts
  // before "a".
  if (one === other) return 0;
  return one < other ? -1 : 1;
}
