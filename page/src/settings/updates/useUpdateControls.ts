/*
 * Turns the update's state into finished texts and button actions. It joins `useAppUpdateState`
 * with the running version and with whether the user has asked for a check, then lets the
 * functions of appUpdate.ts word the result. A refused restart or a failed channel change ends as
 * a warning through the platform adapter, while a failed check shows in the status text.
 */
import type { UpdateChannel } from "@corvane/agent";
import { useEffect, useState } from "react";
import { desktopBridge } from "../../desktop/desktopBridge.ts";
import { messageOf } from "../../log/messageOf.ts";
import { usePlatformAdapter } from "../../ui/platformAdapter.ts";
import { describeUpdateChannel, type UpdateStatus, updateButtonLabel, updateStatusLabel } from "./appUpdate.ts";
import { useAppUpdateState } from "./useAppUpdateState.ts";

/** The application's update in words, and what its buttons do. */
export interface UpdateControls {
  /** Null until it is known. */
  readonly appVersion: string | null;
  /**
   * May be set while the update is still being found or loaded; only the "READY" status says it
   * can be installed.
   */
  readonly availableVersion: string | null;
  readonly updateStatus: UpdateStatus;
  readonly updateError: string | null;
  /**
   * True during a download and a restart too, not just during the check.
   */
  readonly isCheckingUpdates: boolean;
  readonly noUpdatesFound: boolean;
  readonly updateStatusLabel: string;
  readonly appVersionLabel: string;
  /** Which version runs, and whether there is another. */
  readonly versionText: string;
  readonly updateButtonLabel: string;
  readonly handleUpdateAction: () => Promise<void>;
  readonly channel: UpdateChannel | null;
  readonly channelDescription: string;
  readonly releaseNotesUrl: string | null;
  readonly openReleaseNotes: () => void;
  readonly setNightlyBuilds: (on: boolean) => Promise<void>;
}

export function useUpdateControls(): UpdateControls {
  const { notify, openExternal } = usePlatformAdapter();
  const update = useAppUpdateState();
  const appVersion = useAppVersion();
  const [hasAsked, setAsked] = useState(false);
  const { status, channel, releaseNotesUrl, restarting } = update;
  // "IDLE" alone can't tell a check that found nothing from no check at all, so it takes the
  // user's request as well.
  const noUpdatesFound = hasAsked && status === "IDLE";

  // One button does two jobs: it restarts when an update is ready and otherwise starts a check.
  async function handleUpdateAction() {
    if (!update.supported) return notify("warn", "Update checks are not available in this build.");
    if (status === "READY") {
      // Needs no catch, because a restart that fails comes back as a result with a reason.
      const result = await update.restart();
      if (!result.restarted) notify("warn", result.reason);
      return;
    }
    // Set before the check, so the idle status that follows it already reads as an answer.
    setAsked(true);
    await update.check();
  }

  async function setNightlyBuilds(on: boolean) {
    // Among these builds nobody has looked yet.
    setAsked(false);
    try {
      await update.setChannel(on ? "nightly" : "stable");
    } catch (error) {
      notify("warn", messageOf(error, "Could not change the update channel."));
    }
  }

  const appVersionLabel = appVersion ?? "Loading…";
  // Combined below, a known 1.4.0 with nothing found reads "Version 1.4.0. No updates found."; the
  // full stop after the version is left out while it is still loading.
  const statusLabel = updateStatusLabel({ ...update, noUpdatesFound });
  return {
    appVersion,
    availableVersion: update.pendingVersion,
    updateStatus: status,
    updateError: update.error,
    isCheckingUpdates: status === "CHECKING" || status === "DOWNLOADING" || restarting,
    noUpdatesFound,
    updateStatusLabel: statusLabel,
    appVersionLabel,
    versionText: `Version ${appVersionLabel}${appVersion ? "." : ""} ${statusLabel}`,
    updateButtonLabel: updateButtonLabel(update),
    handleUpdateAction,
    channel,
    channelDescription: describeUpdateChannel(channel, update, appVersion),
    releaseNotesUrl,
    // Does nothing while no address is known.
    openReleaseNotes: () => {
      if (releaseNotesUrl) openExternal(releaseNotesUrl);
    },
    setNightlyBuilds,
  };
}

/**
 * Asks once per mount. The version stays null without a bridge or when asking fails.
 */
function useAppVersion(): string | null {
  const [version, setVersion] = useState<string | null>(null);
  useEffect(() => {
    let isShown = true;
    // The flag keeps an answer that comes after unmounting from setting state.
    const show = (answer: string | undefined) => isShown && setVersion(answer ?? null);
    desktopBridge()
      ?.getAppVersion?.()
      .then(show, () => {});
    return () => {
      isShown = false;
    };
  }, []);
  return version;
}
