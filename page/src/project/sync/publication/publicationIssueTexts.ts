/*
 * Holds the texts shown for each publication issue code, and finds the code for a list of issues
 * or for the plain text of an error. The phrases come in two groups: the local ones also decide
 * which codes count as local, and both together serve errors of either kind. Matching is by plain
 * substring, so the wording of the errors and the phrases here must change together.
 */
import { PUBLICATION_ISSUE_CODES, type PublicationAssetIssue, type PublicationIssueCode } from "./publicationAssets.ts";

interface IssueTexts {
  /** Of one issue. */
  readonly label: string;
  readonly actionHint: string;
  /** Follows the number of issues. */
  readonly countSummary: string;
}

const NEED_ATTENTION = "audio files need attention";
const STILL_UPLOADING = "audio uploads still need to finish";
const REIMPORT = "Re-import the affected audio file";
const RETRY_AFTER_UPLOADS = "Retry publish after uploads finish";
const IN_PROGRESS = "Audio upload is still in progress";

/**
 * The Record type asks for an entry for each code, so a new code fails the type check until it has
 * its texts.
 */
export const ISSUE_TEXTS: Readonly<Record<PublicationIssueCode, IssueTexts>> = {
  referenced_only: {
    label: "Referenced audio is not collected locally",
    actionHint: "Collect referenced audio before publishing",
    countSummary: "referenced audio files need collecting",
  },
  missing: {
    label: "Missing audio file reference",
    actionHint: "Import or reconnect missing audio files",
    countSummary: NEED_ATTENTION,
  },
  local_missing: {
    label: "Audio file is missing from disk",
    actionHint: "Reconnect missing audio file: import it again",
    countSummary: NEED_ATTENTION,
  },
  local_invalid: { label: "Audio file failed validation", actionHint: REIMPORT, countSummary: NEED_ATTENTION },
  local_deleted: { label: "Audio file was deleted locally", actionHint: REIMPORT, countSummary: NEED_ATTENTION },
  upload_failed: {
    label: "Audio upload failed",
    actionHint: "Retry publish after fixing upload errors",
    countSummary: STILL_UPLOADING,
  },
  upload_pending: { label: IN_PROGRESS, actionHint: RETRY_AFTER_UPLOADS, countSummary: STILL_UPLOADING },
  uploading: { label: IN_PROGRESS, actionHint: RETRY_AFTER_UPLOADS, countSummary: STILL_UPLOADING },
  not_cloud_available: {
    label: "Audio is not available in the cloud yet",
    actionHint: RETRY_AFTER_UPLOADS,
    countSummary: STILL_UPLOADING,
  },
};

/** What is missing on this device, by a phrase of the message that says so. */
const LOCAL_PHRASES: readonly (readonly [string, PublicationIssueCode])[] = [
  ["referenced but not collected", "referenced_only"],
  ["no local catalog record", "missing"],
  ["missing from local storage", "local_missing"],
  ["failed local validation", "local_invalid"],
  ["was deleted locally", "local_deleted"],
];
/**
 * Order matters: "upload failed" and "upload error" have to stand before the bare "upload", which
 * they contain, or "An upload error" would be told as an upload still in progress.
 */
const CLOUD_PHRASES: readonly (readonly [string, PublicationIssueCode])[] = [
  ["upload failed", "upload_failed"],
  ["upload error", "upload_failed"],
  ["upload", "upload_pending"],
  ["not cloud", "not_cloud_available"],
  ["not uploaded", "not_cloud_available"],
];
/**
 * Taken from the phrases, so a code added there counts as local at once.
 */
const LOCAL_CODES = LOCAL_PHRASES.map(([, code]) => code);

export const isLocalIssue = ({ code }: PublicationAssetIssue): boolean => LOCAL_CODES.includes(code);

/** After a restart only the text of a publication's failure is left. */
export const publicationIssueCodeOfText = (text: string): PublicationIssueCode | null =>
  codeByPhrase(text, [...LOCAL_PHRASES, ...CLOUD_PHRASES]);

export const localIssueCodeOfText = (text: string): PublicationIssueCode | null => codeByPhrase(text, LOCAL_PHRASES);

/**
 * The first phrase in table order wins, wherever it stands in the text. Only the text is put in
 * lower case, so the phrases must be written that way.
 */
const codeByPhrase = (text: string, phrases: typeof LOCAL_PHRASES): PublicationIssueCode | null =>
  phrases.find(([phrase]) => text.toLowerCase().includes(phrase))?.[1] ?? null;

/** The code that speaks for a list of issues. */
export function primaryPublicationIssueCode(issues: readonly PublicationAssetIssue[]): PublicationIssueCode | null {
  // Goes through the codes in their fixed order, not through the issues, so the result doesn't
  // depend on how the list is sorted; an empty list gives null.
  return PUBLICATION_ISSUE_CODES.find((code) => issues.some((issue) => issue.code === code)) ?? null;
}
