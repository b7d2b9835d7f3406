/*
 * Offers a newer release to a studio that couldn't start, without the update service or the
 * preference store. findStartupRecoveryUpdate prepares an updater, checks the feed and begins the
 * download at once; the returned install waits for that download and then hands over to the
 * installer. Each wait on the disk, the download or the installer has a limit. Trouble with the
 * channel file leads to the packaged channel, while a failed check, download or hand-over reaches
 * the caller.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { UpdateChannel } from "@corvane/agent";
import type { DesktopApp, Preventable } from "@corvane/desktop";
import { getProfileStatus } from "../localProject/profileGuard.ts";
import { withDeadline } from "../withDeadline.ts";
import { resolvePackagedUpdateChannel, resolveUpdateUrl } from "./feedAddress.ts";
import { createFeedUpdater } from "./feedUpdater.ts";
import { installUpdateSupportCheck, updateSupportDbVersion } from "./releaseSupport.ts";
import { RESTART_QUIT_FALLBACK_MS } from "./restartIntoUpdate.ts";
import { applyUpdateChannel, CHANNEL_KEY, isUpdateChannel, UPDATE_CHANNEL_STORE_FILE } from "./updateChannel.ts";
import type { Updater } from "./updater.ts";

export const STARTUP_RECOVERY_CHANNEL_READ_TIMEOUT_MS = 2000;
export const STARTUP_RECOVERY_DOWNLOAD_TIMEOUT_MS = 10 * 60 * 1000;
export const STARTUP_RECOVERY_HANDOFF_MS = 3000;

interface StartupRecoveryUpdate {
  version: string;
  /** Completes when the installer has taken over, which then ends the studio and starts it anew. */
  install(): Promise<void>;
}

interface StartupRecoveryOptions {
  app: DesktopApp;
  /** Whether it makes sense to read in the user-data folder; a drive that is gone may take minutes to say so. */
  userDataReachable?: () => Promise<boolean>;
  readChannelFile?: (path: string) => Promise<string>;
  updater?: Updater;
  platform?: string;
}

/** Looks for a release that may start where this build has failed to. */
export async function findStartupRecoveryUpdate(
  options: StartupRecoveryOptions,
): Promise<StartupRecoveryUpdate | null> {
  const { app, updater = createFeedUpdater(app.version), platform = process.platform } = options;
  if (!updater.canInstall) return null;
  const url = resolveUpdateUrl(app);
  if (!url) return null;
  // Not automatic: the download is started below, where its promise can be kept for install.
  updater.configure({ url, automatic: false });
  updater.on("failed", (error) => console.warn("[updates] Recovery update error:", error.message));
  applyUpdateChannel(updater, await recoveryUpdateChannel(options));
  // Has to stand before the check, since the updater asks isSupported before it offers a release.
  installUpdateSupportCheck(updater, updateSupportDbVersion(getProfileStatus()));

  const release = await updater.check();
  // The same version again would fail to start in the same way.
  if (!release || release.version === app.version) return null;
  const download = updater.download();
  // Keeps a failure from going unhandled while nobody has called install yet. The promise itself
  // still rejects, so install reports the same error later.
  download.catch((error) => console.error("[updates] Recovery download failed:", error));
  return {
    version: release.version,
    async install() {
      // The limit counts from the call of install, not from the start of the download.
      await withDeadline(download, STARTUP_RECOVERY_DOWNLOAD_TIMEOUT_MS, "Update download timed out");
      await handOffToInstaller(updater, app, platform);
    },
  };
}

/** Past the preference store, which would put a damaged file aside. */
export async function recoveryUpdateChannel({
  app,
  userDataReachable = async () => true,
  readChannelFile = (path) => readFile(path, "utf8"),
}: StartupRecoveryOptions): Promise<UpdateChannel> {
  const packagedChannel = resolvePackagedUpdateChannel(app);
  async function readChannel(): Promise<UpdateChannel> {
    if (!(await userDataReachable())) {
      console.warn("[updates] Using the packaged update channel: the data folder is unreachable");
      return packagedChannel;
    }
    const settings = JSON.parse(await readChannelFile(join(app.path("userData"), UPDATE_CHANNEL_STORE_FILE)));
    // A file that holds null, another shape or an unknown channel gives the packaged channel
    // without a warning.
    return isUpdateChannel(settings?.[CHANNEL_KEY]) ? settings[CHANNEL_KEY] : packagedChannel;
  }
  try {
    const limit = STARTUP_RECOVERY_CHANNEL_READ_TIMEOUT_MS;
    return await withDeadline(readChannel(), limit, "Reading the update channel timed out");
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    // System errors such as ENOENT are logged by their code; broken JSON and the deadline have
    // none and read "unreadable".
    console.warn("[updates] Using the packaged update channel:", typeof code === "string" ? code : "unreadable");
    return packagedChannel;
  }
}

export async function handOffToInstaller(
  updater: Updater,
  app: Pick<DesktopApp, "on" | "off" | "quit">,
  platform: string = process.platform,
): Promise<void> {
  // There the installer starts only while the studio still runs.
  const isHeld = platform === "win32";
  const hold = (event: Preventable) => event.preventDefault();
  if (isHeld) app.on("before-quit", hold);
  // Stays armed after a successful hand-over, so a studio that is still running after 10 seconds
  // quits anyway.
  const fallback = setTimeout(() => app.quit(), RESTART_QUIT_FALLBACK_MS);
  const handOff = Promise.withResolvers<void>();
  // No event tells of success: 3 seconds without a failure count as the installer having taken
  // over.
  const timer = setTimeout(handOff.resolve, STARTUP_RECOVERY_HANDOFF_MS);
  updater.once("failed", handOff.reject);
  try {
    updater.quitAndInstall();
    await handOff.promise;
  } catch (error) {
    // The person is still to read what went wrong.
    clearTimeout(fallback);
    throw error;
  } finally {
    // Runs after success and failure alike, so neither the timer nor a listener outlives the
    // hand-over.
    clearTimeout(timer);
    updater.off("failed", handOff.reject);
    if (isHeld) app.off("before-quit", hold);
  }
  // Only after the hold is gone, or this quit would be prevented too.
  if (isHeld) app.quit();
}
