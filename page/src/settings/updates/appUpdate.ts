/*
 * Folds update events into one immutable state and puts that state into words. `applyUpdateEvent`
 * starts from `NO_UPDATE` and derives each next state from the one before and the event. The label
 * functions then read the status first and fill in version, macOS or error where it calls for
 * them. Nothing is stored here; callers keep the state and pass in what events don't tell, such as
 * whether a restart is running.
 */
import type { UpdateChannel } from "@corvane/agent";
import { withFullStop } from "../../log/messageOf.ts";

/**
 * One list gives both the values searched at run time and the type below. A status added here also
 * needs a case in `updateStatusLabel`, whose switch has no default.
 */
export const UPDATE_STATUSES = [
  "IDLE",
  "CHECKING",
  "AVAILABLE",
  "UNSUPPORTED_OS",
  "DOWNLOADING",
  "READY",
  "ERROR",
] as const;
export type UpdateStatus = (typeof UPDATE_STATUSES)[number];

/** What the page reads of the main process's events. */
export interface ReceivedUpdateEvent {
  /**
   * A plain string, because it arrives from another process and is matched against the known
   * statuses only in `applyUpdateEvent`.
   */
  readonly status?: string;
  readonly info?: { readonly version?: string };
  readonly minimumMacOS?: string;
  readonly error?: string;
}

/** How the application's update stands. */
export interface UpdateProgress {
  readonly status: UpdateStatus;
  /** Of the update that was found, is being loaded or is ready, or that this macOS is too old for. */
  readonly pendingVersion: string | null;
  readonly requiredMacOS: string | null;
  readonly error: string | null;
}

export const NO_UPDATE: UpdateProgress = { status: "IDLE", pendingVersion: null, requiredMacOS: null, error: null };

export const CHECK_FAILED = "Update check failed.";

/**
 * Builds the whole state anew instead of merging, so an old error or version can't linger. An idle
 * event after a ready 2.1.0 leaves the version null.
 */
export function applyUpdateEvent(before: UpdateProgress, event: ReceivedUpdateEvent): UpdateProgress {
  // An unknown or absent status counts as "IDLE".
  const status = UPDATE_STATUSES.find((known) => known === event.status) ?? "IDLE";
  const found = event.info?.version ?? null;
  // Checking and downloading keep the earlier version and ignore one in their own event:
  // "AVAILABLE" with 2.1.0 and then "DOWNLOADING" still gives 2.1.0. A status that is not listed
  // ends as null, and so does a listed one whose event names no version.
  const versions: Partial<Record<UpdateStatus, string | null>> = {
    AVAILABLE: found,
    READY: found,
    UNSUPPORTED_OS: found,
    CHECKING: before.pendingVersion,
    DOWNLOADING: before.pendingVersion,
  };
  // The error falls back with `||`, so an empty text is replaced by `CHECK_FAILED` just like an
  // absent one.
  return {
    status,
    pendingVersion: versions[status] ?? null,
    requiredMacOS: status === "UNSUPPORTED_OS" ? (event.minimumMacOS ?? null) : null,
    error: status === "ERROR" ? event.error || CHECK_FAILED : null,
  };
}

interface UpdateDescription extends UpdateProgress {
  readonly restarting: boolean;
  /** Otherwise releases are installed from outside the studio. */
  readonly canInstall: boolean;
  /** The user has asked for a check, and there is nothing. */
  readonly noUpdatesFound: boolean;
}

/**
 * Leaves out `restarting` on purpose of its type: the sentence stays the same during a restart,
 * and the button's label tells of it.
 */
export function updateStatusLabel(update: Omit<UpdateDescription, "restarting">): string {
  const { status, pendingVersion: version, requiredMacOS, error, canInstall, noUpdatesFound } = update;
  switch (status) {
    case "CHECKING":
      return "Checking for updates…";
    case "AVAILABLE":
      return version ? `Update available (v${version}). Downloading…` : "Update available. Downloading…";
    case "UNSUPPORTED_OS": {
      const subject = version ? `Version ${version}` : "The next update";
      return `${subject} needs macOS ${requiredMacOS ?? "a newer version"} or later. Update macOS to install it.`;
    }
    case "DOWNLOADING":
      return "Downloading update…";
    case "READY":
      return `${version ? `Version ${version}` : "An update"} is ready. It installs when you quit or restart.`;
    case "ERROR":
      return withFullStop(error ?? CHECK_FAILED);
    case "IDLE":
      // Comes before `canInstall`, so the answer to a check is shown even in a build that its
      // package updates.
      if (noUpdatesFound) return "No updates found.";
      return canInstall ? "Updates download in the background." : "This build is updated by its package.";
  }
}

/**
 * The order matters, because the status can still be "READY" while the restart runs, and then
 * "Restarting…" has to win.
 */
export function updateButtonLabel({ status, restarting }: Pick<UpdateDescription, "status" | "restarting">): string {
  if (restarting) return "Restarting…";
  if (status === "READY") return "Restart to update";
  if (status === "CHECKING") return "Checking…";
  return status === "AVAILABLE" || status === "DOWNLOADING" ? "Downloading…" : "Check for updates";
}

/** What choosing the channel means for who runs this version, or has the next one waiting. */
export function describeUpdateChannel(
  channel: UpdateChannel | null,
  { status, pendingVersion, canInstall }: Pick<UpdateDescription, "status" | "pendingVersion" | "canInstall">,
  appVersion: string | null,
): string {
  // Tested first, since the chosen channel has no effect in such a build, not even "nightly".
  if (!canInstall) return "You'll only be told of them. This build's package decides which releases you get.";
  if (channel === "nightly") return "You'll get a new build most days, tested less than stable.";
  // A pending version counts only once it is ready; one that is still loading leaves the running
  // version to decide.
  const version = (status === "READY" && pendingVersion) || appVersion;
  // The hyphen marks a prerelease, as in semantic versioning. An unknown version ends here too,
  // because the optional call gives undefined.
  if (!version?.includes("-")) return "You'll get stable releases only.";
  return `You'll stay on ${version} and move to stable when ${version.split("-")[0]} is released.`;
}
