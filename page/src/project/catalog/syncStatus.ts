/*
 * Works out the words, icon and tone in which a project's sync is shown. A sync status gives a
 * presentation, from a table of looks plus a detail that depends on the pending count; a lifecycle
 * gives a chip mode. The badge combines the two: for a cloud-backed project it follows the
 * presentation, while the other modes have fixed looks and take their tooltip from the lifecycle
 * display.
 */
import type { ConflictContext } from "@corvane/agent";
import type { IconName } from "../../ui/iconShapes.ts";
import { isCloudCopyLost } from "../sync/coordinator/newerLocalCopy.ts";
import type { ProjectSyncState } from "../sync/outbox/outboxDrainWorker.ts";
import { countedChanges } from "../sync/outbox/rebasedWork.ts";
import type { PublicationStatusDisplay } from "../sync/publication/publicationGuidance.ts";

/** How a project's sync is shown. The class is that of a text in its tone. */
export interface SyncStatusPresentation {
  readonly title: string;
  readonly detail: string;
  readonly icon: IconName;
  readonly iconClassName: SyncTone;
  readonly spinIcon: boolean;
}

type SyncTone = "muted" | "secondary" | "error";

/**
 * Also the set of cases that getSyncStatusBadge switches over without a default, so a new mode
 * needs a branch there to keep its return type.
 */
export type SyncChipMode = "local_only" | "publishing" | "publish_blocked" | "cloud_backed";

interface SyncStatusBadge extends Pick<SyncStatusPresentation, "icon" | "iconClassName" | "spinIcon"> {
  readonly mode: SyncChipMode;
  readonly label: string;
  /**
   * False where the icon stands alone; the label is still there for whoever shows or reads it
   * otherwise.
   */
  readonly showLabel: boolean;
  /** Without one, the label says it all. */
  readonly tooltip: string | null;
}

type Look = Omit<SyncStatusPresentation, "detail">;

/**
 * Spinning follows from the icon, so "loader-circle" turns wherever it is used and no entry can
 * set the two apart.
 */
const look = (title: string, icon: IconName, iconClassName: SyncTone): Look => ({
  title,
  icon,
  iconClassName,
  spinIcon: icon === "loader-circle",
});

const LOOKS: Readonly<Record<ProjectSyncState, Look>> = {
  synced: look("Synced", "cloud-check", "muted"),
  syncing: look("Syncing changes", "loader-circle", "muted"),
  offline: look("Offline", "cloud-off", "secondary"),
  dead: look("Sync failed", "cloud-alert", "error"),
  conflict: look("Sync conflict", "cloud-alert", "error"),
};
/**
 * For a status that has no entry in the table at run time, although the type rules that out; its
 * detail is then empty too.
 */
const UNKNOWN_LOOK = look("Sync status", "cloud-check", "secondary");

/** What the service has of the project can't be followed any more. */
export const CLOUD_SYNC_PAUSED = {
  title: "Cloud sync paused",
  detail: "This project's cloud history needs repair. Your local copy is safe. Contact support.",
} as const;

/**
 * The count changes the text only for synced, syncing and offline: synced with 1 gives "1 change
 * pending", with 0 "No pending changes". For "dead" and "conflict" it has no effect.
 */
export function getSyncStatusDetail(status: ProjectSyncState, pendingCount: number): string {
  const changes = countedChanges(pendingCount);
  const hasPending = pendingCount > 0;
  switch (status) {
    case "synced":
      return hasPending ? `${changes} pending` : "No pending changes";
    case "syncing":
      return hasPending ? `${changes} pending` : "Sending changes to the server";
    case "offline":
      return hasPending
        ? `${changes} saved locally; will sync when connected`
        : "Changes will sync when you are back online";
    case "dead":
      return "Some changes could not sync. Retry to send them again.";
    case "conflict":
      return "Your edits conflict with the server version.";
    default:
      return "";
  }
}

export function getSyncStatusPresentation(
  status: ProjectSyncState,
  pendingCount: number,
  { syncBlocked, reason = "" }: Partial<Pick<ConflictContext, "syncBlocked" | "reason">> = {},
): SyncStatusPresentation {
  const shown = { ...(LOOKS[status] ?? UNKNOWN_LOOK), detail: getSyncStatusDetail(status, pendingCount) };
  // A block or a reason matters only in a conflict; with another status both are ignored.
  if (status !== "conflict") return shown;
  // Replaces title and detail but keeps the icon and error tone of the conflict. It comes before
  // the reason, so a blocked sync is shown as paused even when the cloud copy is lost.
  if (syncBlocked) return { ...shown, ...CLOUD_SYNC_PAUSED };
  // There may be no edits here that could be in conflict.
  return isCloudCopyLost({ reason }) ? { ...shown, detail: reason } : shown;
}

/** A project that the list doesn't know how to place is the hosted service's. */
export function syncChipMode(lifecycle: string | null | undefined): SyncChipMode {
  switch (lifecycle) {
    case "local_only":
    case "publishing":
    case "publish_blocked":
      return lifecycle;
    default:
      return "cloud_backed";
  }
}

export function getSyncStatusBadge({
  mode,
  syncStatus,
  syncStatusPresentation,
  lifecycleStatusDisplay,
}: {
  readonly mode: SyncChipMode;
  readonly syncStatus: ProjectSyncState;
  readonly syncStatusPresentation: SyncStatusPresentation;
  readonly lifecycleStatusDisplay: PublicationStatusDisplay | null;
}): SyncStatusBadge {
  // What the lifecycle display has to say; cloud-backed projects don't use it.
  const told = lifecycleStatusDisplay?.tooltip ?? null;
  switch (mode) {
    case "local_only": {
      const { title: label, ...shown } = look("Sync to cloud", "laptop", "muted");
      // The label is hidden in this mode, so it serves as the tooltip when the display gives none.
      return { mode, label, ...shown, showLabel: false, tooltip: told ?? label };
    }
    case "publishing": {
      const { title: label, ...shown } = look("Syncing to cloud", "loader-circle", "secondary");
      return { mode, label, ...shown, showLabel: true, tooltip: told };
    }
    case "publish_blocked": {
      const { title: label, ...shown } = look("Publish blocked", "cloud-alert", "error");
      return { mode, label, ...shown, showLabel: true, tooltip: told };
    }
    case "cloud_backed": {
      const { title, icon, iconClassName, spinIcon } = syncStatusPresentation;
      // Keeps the label fixed, because a paused sync changes the title of the presentation but is
      // still a conflict.
      const label = syncStatus === "conflict" ? "Sync conflict" : title;
      const tooltip = QUIET_TOOLTIPS[syncStatus] ?? null;
      // The label appears exactly when there is no quiet tooltip: "synced" gives "Project synced"
      // and a bare icon, "offline" gives null and a visible label.
      return { mode, label, icon, iconClassName, spinIcon, showLabel: tooltip === null, tooltip };
    }
  }
}

/** While all goes well, the icon is enough. */
const QUIET_TOOLTIPS: Partial<Record<ProjectSyncState, string>> = {
  synced: "Project synced",
  syncing: "Syncing project changes",
};
