/*
 * Puts a held-up publication into words: a summary, a hint and a full line, from the list of
 * issues if that yields a code and else from the error text. The status display makes a short
 * label of them and keeps the full line for the tooltip, while the guidance for one chosen project
 * adds the label of a link to the sound. Everything is computed from the arguments, with no state
 * kept.
 */
import type { CatalogLifecycle } from "@corvane/agent";
import type { ProjectListEntry } from "../../core/catalog/projectListEntry.ts";
import type { PublicationAssetIssue } from "./publicationAssets.ts";
import { type PublicationFixLink, publicationFixLink } from "./publicationFix.ts";
import { ISSUE_TEXTS, primaryPublicationIssueCode, publicationIssueCodeOfText } from "./publicationIssueTexts.ts";

/** Why a publication is held up, as far as it is known. */
export interface PublicationBlock {
  readonly publicationError?: string | null;
  readonly assetIssues?: readonly PublicationAssetIssue[];
}

export interface PublicationGuidance {
  readonly summary: string;
  /** What the user can do about it. */
  readonly actionHint: string | null;
  readonly detail: string;
}

export interface PublicationStatusDisplay {
  readonly label: string;
  readonly actionHint: string | null;
  readonly tooltip: string;
}

/** A project of the list, with the sounds that hold its publication up. */
export interface PublishableProject extends ProjectListEntry {
  readonly publicationAssetIssues?: readonly PublicationAssetIssue[];
}

/**
 * Also serves as a mark: the status display compares the summary with it, so as not to say
 * "Blocked: Publish blocked".
 */
const NO_REASON = "Publish blocked";
const SUMMARY_LENGTH = 72;
const STATUS_LENGTH = 88;

export function publicationBlockedGuidance({
  publicationError,
  assetIssues = [],
}: PublicationBlock): PublicationGuidance {
  const error = publicationError?.trim() ?? "";
  const code = primaryPublicationIssueCode(assetIssues);
  if (code) {
    const { label, actionHint, countSummary } = ISSUE_TEXTS[code];
    // Several issues are counted together under the words of the primary code, so one missing and
    // one referenced_only give "2 referenced audio files need collecting".
    const summary = assetIssues.length === 1 ? label : `${assetIssues.length} ${countSummary}`;
    const messages = assetIssues.map(({ message }) => message).join(" ");
    // An error, if there is one, takes the place of the issues' own messages, which are then not
    // shown.
    return { summary, actionHint, detail: detailLine(summary, actionHint, error || messages) };
  }
  if (error) {
    const known = publicationIssueCodeOfText(error);
    const summary = known ? ISSUE_TEXTS[known].label : truncateDisplayText(error, SUMMARY_LENGTH);
    // The sign-in hint is tried only for an error without a known phrase; one that mentions an
    // upload gets the upload's hint even if it also says "unauthorized".
    const actionHint = known ? ISSUE_TEXTS[known].actionHint : signInHint(error);
    return { summary, actionHint, detail: detailLine(summary, actionHint, error) };
  }
  const detail = "Publication is blocked. Retry publish or cancel to keep editing locally.";
  return { summary: NO_REASON, actionHint: null, detail };
}

function signInHint(error: string): string | null {
  const isAboutSignIn = /sign in|signed out|unauthorized|authentication|session expired/i.test(error);
  return isAboutSignIn ? "Sign in again to resume publishing" : null;
}

/** Says nothing twice, also when the error that was kept is such a line itself. */
function detailLine(summary: string, actionHint: string | null, extra: string): string {
  const line = actionHint && !summary.includes(actionHint) ? `${summary} - ${actionHint}` : summary;
  // The error may begin with the whole line or with the summary and a colon. Taking those off
  // turns "Audio upload failed: Your storage is full." into "Your storage is full."
  const rest = extra.trim().replace(`${line} - `, "").replace(`${summary}: `, "");
  return rest && !line.includes(rest) ? `${line} - ${rest}` : line;
}

export function truncateDisplayText(text: string, maximum = 120): string {
  const trimmed = text.trim();
  // The ellipsis counts toward the maximum: 200 characters with a maximum of 72 give 71 and the
  // ellipsis.
  return trimmed.length <= maximum ? trimmed : `${trimmed.slice(0, maximum - 1)}…`;
}

/** Null for a project that the hosted service has. */
export function publicationStatusDisplay({
  lifecycle,
  inFlight,
  ...block
}: PublicationBlock & {
  readonly lifecycle?: CatalogLifecycle | null;
  readonly inFlight: boolean;
}): PublicationStatusDisplay | null {
  const inProgress = { actionHint: null, tooltip: "Publishing to the cloud" };
  // Comes before the lifecycle, so a blocked project that is being tried again reads as
  // publishing, not as blocked.
  if (inFlight) return { label: "Publishing…", ...inProgress };
  switch (lifecycle) {
    case "local_only":
      return { label: "Local only", actionHint: null, tooltip: "This project is stored on this device only" };
    case "publishing":
      return { label: "Publishing", ...inProgress };
    case "publish_blocked": {
      const { summary, actionHint, detail } = publicationBlockedGuidance(block);
      const reason = summary === NO_REASON ? NO_REASON : `Blocked: ${summary}`;
      // A hint takes the summary's place in the label; the summary is then found in the tooltip.
      const text = actionHint ? `Blocked - ${actionHint}` : reason;
      return { label: truncateDisplayText(text, STATUS_LENGTH), actionHint, tooltip: detail };
    }
    default:
      return null;
  }
}

/** Null unless the project's publication is held up. The way to the very clip is looked for when the user goes it. */
export function activeProjectPublicationGuidance({
  projects,
  projectId,
}: {
  readonly projects: readonly (Pick<PublishableProject, "id"> &
    Partial<Pick<PublishableProject, "lifecycle" | "publicationError" | "publicationAssetIssues">>)[];
  readonly projectId: string | null;
}): {
  readonly projectId: string;
  readonly guidance: PublicationGuidance;
  readonly fixLink: Omit<PublicationFixLink, "target"> | null;
} | null {
  const project = projects.find(({ id }) => id === projectId);
  // A null projectId, or one that isn't in the list, finds no project and ends here too.
  if (project?.lifecycle !== "publish_blocked") return null;
  const { id, publicationError, publicationAssetIssues: assetIssues } = project;
  const block = { publicationError, assetIssues };
  // Without a snapshot the target could only be the workspace, so just the label and the tooltip
  // are passed on.
  const link = publicationFixLink(block);
  const fixLink = link && { label: link.label, tooltip: link.tooltip };
  return { projectId: id, guidance: publicationBlockedGuidance(block), fixLink };
}
